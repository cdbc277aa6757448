/*
 * Reads arguments by name and checks their kind before taking the value, since taking a wrong kind
 * would throw. Every reader ends up in `json(name)`, which answers null for what is missing.
 * References handed out point into these arguments or to constants that last as long as the
 * program.
 */
#include "mcp/tool_args.h"

#include <algorithm>

namespace tavro {

std::optional<std::string> ToolArgs::maybe_text(std::string_view name) const {
    const Json& value = json(name);
    if (!value.is_string()) return std::nullopt;
    return value.get<std::string>();
}

bool ToolArgs::flag(std::string_view name, bool fallback) const {
    const Json& value = json(name);
    return value.is_boolean() ? value.get<bool>() : fallback;
}

std::int64_t ToolArgs::count(std::string_view name, std::int64_t fallback, std::int64_t most) const {
    // The cut applies to the fallback too: an absent member with fallback 100 and most 40 gives
    // 40.
    return std::min(maybe_count(name).value_or(fallback), most);
}

std::optional<std::int64_t> ToolArgs::maybe_count(std::string_view name) const {
    constexpr std::uint64_t most = std::numeric_limits<std::int64_t>::max();
    const Json& value = json(name);
    // Cut before the cast, which would make a larger value negative: 18446744073709551615 becomes
    // 9223372036854775807.
    if (value.is_number_unsigned()) return static_cast<std::int64_t>(std::min(value.get<std::uint64_t>(), most));
    // Signed values that are not negative also occur, when the JSON was built in code and not
    // parsed.
    if (value.is_number_integer() && value.get<std::int64_t>() >= 0) return value.get<std::int64_t>();
    return std::nullopt;
}

std::int64_t ToolArgs::id(std::string_view name) const {
    constexpr std::uint64_t most = std::numeric_limits<std::int64_t>::max();
    const Json& value = json(name);
    // A number too large is not cut as in `maybe_count`, because the cut one would name a
    // different entry. A negative number is returned as it came.
    if (!value.is_number_integer() || (value.is_number_unsigned() && value.get<std::uint64_t>() > most)) return -1;
    return value.get<std::int64_t>();
}

std::vector<std::string> ToolArgs::texts(std::string_view name) const {
    std::vector<std::string> texts;
    for (const Json& item : list(name)) {
        if (item.is_string()) texts.push_back(item.get<std::string>());
    }
    return texts;
}

const Json& ToolArgs::list(std::string_view name) const {
    static const Json none = Json::array();
    const Json& value = json(name);
    return value.is_array() ? value : none;
}

const Json& ToolArgs::object(std::string_view name) const {
    static const Json none = Json::object();
    const Json& value = json(name);
    return value.is_object() ? value : none;
}

const Json& ToolArgs::json(std::string_view name) const {
    static const Json none = nullptr;
    if (!arguments_.is_object()) return none;
    const auto found = arguments_.find(name);
    return found == arguments_.end() ? none : *found;
}

ToolArgs ToolArgs::with(std::string_view name, Json value) const {
    // Works on a copy, so this object stays as it was. Anything but an object is replaced by an
    // empty one, as setting a member by name would throw on an array or a text.
    Json changed = arguments_.is_object() ? arguments_ : Json::object();
    changed[std::string(name)] = std::move(value);
    return ToolArgs(std::move(changed));
}

}  // namespace tavro
