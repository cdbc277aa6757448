#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "db/connection.h"

namespace tavro {

// What history rows tell of the write that made them: the acting person, and a number that all its changes share. While
// nobody writes, that is "system" and no number.
class CurrentWrite {
  public:
    void begin(std::string_view actor);
    void end();
    std::string actor() const;
    std::optional<std::int64_t> number() const;

  private:
    mutable std::mutex mutex_;
    std::string actor_ = "system";
    std::optional<std::int64_t> number_;
};

// The SQL functions that every connection of a workspace has.
void register_sql_functions(db::Connection& db, std::shared_ptr<const CurrentWrite> write);

// `tavro_person_email()`, for the connections that read as one person.
void register_person_email(db::Connection& db, std::string email);

// An argument of a function as text; absent for NULL, for a blob, and where the call has fewer arguments.
std::optional<std::string> text_argument(const db::Call& call, int i);

}  // namespace tavro
