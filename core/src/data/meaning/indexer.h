#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <string>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "meaning/model.h"
#include "meaning/vectors.h"
#include "store/store.h"

namespace tavro {

// Keeps the passages and vectors of one workspace in step with its rows, on a thread of its own. Each wake is one run,
// which ends when the queue holds nothing but rows of tables that failed in this run, and no row that the cap kept out
// has room by now.
class Indexer {
  public:
    // Whoever holds `cores` may compute on half of the machine's cores. All indexers of a server share it.
    Indexer(Store& store, ModelSlot& model, std::mutex& cores, std::stop_token server_stop)
        : store_(store), model_(model), cores_(cores), stop_(std::move(server_stop)) {}
    ~Indexer() { stop(); }

    void wake();
    // For good. Waits for the thread; the rows that it was working on stay queued.
    void stop();

    VectorCache& vectors() { return vectors_; }

  private:
    void work();
    void run();
    bool queue_more();
    std::string index_batch(const embedding::Embedder& model, const std::string& table, const std::string& first_key);
    void log_once(const std::string& subject, const std::string& reason);

    Store& store_;
    ModelSlot& model_;
    std::mutex& cores_;
    VectorCache vectors_;
    // The last failure that was logged for each table, until a batch of that table succeeds. The thread's own.
    std::map<std::string, std::string> logged_failures_;

    CancelFlag stop_;
    std::atomic<bool> woken_ = false;  // since the last run began
    BlockingPool thread_{1};
};

}  // namespace tavro
