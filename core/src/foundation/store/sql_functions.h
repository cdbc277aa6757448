#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "db/connection.h"

namespace tavro {

// The name that history rows carry: the acting person while a write runs, else "system".
class ActingName {
  public:
    std::string get() const;
    void set(std::string_view name);

  private:
    mutable std::mutex mutex_;
    std::string name_ = "system";
};

// The SQL functions that every connection of a workspace has.
void register_sql_functions(db::Connection& db, std::shared_ptr<const ActingName> actor);

// `tavro_person_email()`, for the connections that read as one person.
void register_person_email(db::Connection& db, std::string email);

// An argument of a function as text; absent for NULL, for a blob, and where the call has fewer arguments.
std::optional<std::string> text_argument(const db::Call& call, int i);

}  // namespace tavro
