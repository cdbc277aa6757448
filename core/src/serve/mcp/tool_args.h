#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace tavro {

// The arguments of one tool call. Reading them never fails: a member of the wrong kind counts as absent (the text "30"
// is no number), and so does everything when the arguments are not an object.
class ToolArgs {
  public:
    explicit ToolArgs(Json arguments = nullptr) : arguments_(std::move(arguments)) {}

    // Empty when absent.
    std::string text(std::string_view name) const { return maybe_text(name).value_or(""); }
    std::optional<std::string> maybe_text(std::string_view name) const;

    bool flag(std::string_view name, bool fallback = false) const;

    // A whole number from 0 up; 2.5, -1 and 3e1 count as absent. Larger values are cut to `most`, which is at most what
    // an SQL LIMIT takes.
    std::int64_t count(std::string_view name, std::int64_t fallback,
                       std::int64_t most = std::numeric_limits<std::int64_t>::max()) const;
    std::optional<std::int64_t> maybe_count(std::string_view name) const;

    // The number of a stored entry; -1, which no entry has, when absent.
    std::int64_t id(std::string_view name) const;

    // The texts of an array, other items left out.
    std::vector<std::string> texts(std::string_view name) const;
    // An array with its items as they came; empty when absent.
    const Json& list(std::string_view name) const;
    // Empty when absent.
    const Json& object(std::string_view name) const;

    // The member as it came; null when absent.
    const Json& json(std::string_view name) const;
    // All of the arguments, as they came.
    const Json& json() const { return arguments_; }

    // The same arguments with one member set in place of what the caller sent.
    ToolArgs with(std::string_view name, Json value) const;

  private:
    Json arguments_;
};

}  // namespace tavro
