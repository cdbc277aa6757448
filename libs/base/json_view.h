#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace tavro {

// Reads the members of a JSON object from outside: a tool's arguments, a request's body, a peer's answer. Reading never
// fails: a member of the wrong kind counts as absent (the text "30" is no number), and so does every member of a value
// that is no object. The view owns nothing, so the value must outlive it.
class JsonView {
  public:
    JsonView();
    JsonView(const Json& value) : value_(&value) {}
    JsonView(const Json&&) = delete;

    // False for a member that is missing or null.
    bool has(std::string_view name) const { return !json(name).is_null(); }

    // Empty when absent.
    std::string text(std::string_view name) const { return maybe_text(name).value_or(""); }
    std::optional<std::string> maybe_text(std::string_view name) const;

    bool flag(std::string_view name, bool fallback = false) const { return maybe_flag(name).value_or(fallback); }
    std::optional<bool> maybe_flag(std::string_view name) const;

    // A whole number from 0 up; 2.5, -1 and 3e1 count as absent. Larger values are cut to `most`, which is at most what
    // an SQL LIMIT takes.
    std::int64_t count(std::string_view name, std::int64_t fallback = 0,
                       std::int64_t most = std::numeric_limits<std::int64_t>::max()) const;
    std::optional<std::int64_t> maybe_count(std::string_view name) const;

    // A whole number of either sign that 64 bits hold.
    std::optional<std::int64_t> maybe_integer(std::string_view name) const;
    // The number of a stored entry; -1, which no entry has, when absent.
    std::int64_t id(std::string_view name) const { return maybe_integer(name).value_or(-1); }
    // Any number that a double holds or rounds, and so not 1e999.
    std::optional<double> maybe_number(std::string_view name) const;

    // The texts of an array, other items left out.
    std::vector<std::string> texts(std::string_view name) const;
    // An array with its items as they came; empty when absent. `for (JsonView item : view.list(..))` reads each.
    const Json& list(std::string_view name) const;
    // Empty when absent.
    const Json& object(std::string_view name) const;

    // Reads the members of a member: `spec["auth"].text("kind")`.
    JsonView operator[](std::string_view name) const { return json(name); }

    // The member as it came; null when absent.
    const Json& json(std::string_view name) const { return member(*value_, name); }
    // The whole value, as it came.
    const Json& json() const { return *value_; }

  private:
    const Json* value_;
};

}  // namespace tavro
