#pragma once

#include <map>
#include <mutex>
#include <stop_token>
#include <string>

#include "base/thread.h"
#include "policy/masks.h"
#include "store/store.h"

// The tables may have changed since the policies were last checked, or this build may check more than the last one did.
// So a workspace may owe checks when it opens, and they can take minutes. Until a policy has been proved for a table,
// whom it binds is told so (`FirstCheck`), and everybody else works as ever.
namespace tavro {

// Marks what the policies in force owe. The store calls it as it opens, before anybody reads.
void owe_first_checks(db::Connection& db, const ScriptMasks& scripts);

// Makes these checks, on one thread for each workspace that owes any. What is proved is stored at once, so that the
// next server goes on from there. The stores must outlive this.
class FirstChecks {
  public:
    explicit FirstChecks(std::stop_token stop) : stop_(std::move(stop)) {}

    // For a caller that comes again and again: only the first time does it look what the workspace owes.
    void begin(Store& store);

  private:
    const std::stop_token stop_;
    std::mutex mutex_;
    std::map<std::string, Thread> threads_;  // by workspace; without a thread where nothing was owed
};

}  // namespace tavro
