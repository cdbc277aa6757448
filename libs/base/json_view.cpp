/*
 * Reads members by name and checks the kind of each before converting it, since Json throws
 * std::logic_error for a wrong one. A mismatch therefore comes out as nullopt, the caller's
 * fallback or an empty container.
 */
#include "base/json_view.h"

#include <algorithm>
#include <cmath>

namespace tavro {

namespace {

constexpr std::uint64_t kLargestInteger = std::numeric_limits<std::int64_t>::max();

}  // namespace

JsonView::JsonView() {
    // Static, because value_ keeps its address after the constructor returns.
    static const Json none = nullptr;
    value_ = &none;
}

std::optional<std::string> JsonView::maybe_text(std::string_view name) const {
    const Json& value = json(name);
    if (!value.is_string()) return std::nullopt;
    return value.get<std::string>();
}

std::optional<bool> JsonView::maybe_flag(std::string_view name) const {
    const Json& value = json(name);
    if (!value.is_boolean()) return std::nullopt;
    return value.get<bool>();
}

std::int64_t JsonView::count(std::string_view name, std::int64_t fallback, std::int64_t most) const {
    // The cap binds the fallback too: with fallback 50 and most 20, an absent count gives 20.
    return std::min(maybe_count(name).value_or(fallback), most);
}

std::optional<std::int64_t> JsonView::maybe_count(std::string_view name) const {
    const Json& value = json(name);
    // Clamped before the cast, so 2^63 gives 2^63 - 1 instead of turning negative.
    if (value.is_number_unsigned())
        return static_cast<std::int64_t>(std::min(value.get<std::uint64_t>(), kLargestInteger));
    if (value.is_number_integer() && value.get<std::int64_t>() >= 0) return value.get<std::int64_t>();
    return std::nullopt;
}

std::optional<std::int64_t> JsonView::maybe_integer(std::string_view name) const {
    const Json& value = json(name);
    // Too large means absent here, not clamped as in maybe_count; negatives pass.
    if (!value.is_number_integer() || (value.is_number_unsigned() && value.get<std::uint64_t>() > kLargestInteger))
        return std::nullopt;
    return value.get<std::int64_t>();
}

std::optional<double> JsonView::maybe_number(std::string_view name) const {
    const Json& value = json(name);
    // 1e999 is a number in JSON but infinite as a double, so it counts as absent.
    if (!value.is_number() || !std::isfinite(value.get<double>())) return std::nullopt;
    return value.get<double>();
}

std::vector<std::string> JsonView::texts(std::string_view name) const {
    std::vector<std::string> texts;
    for (const Json& item : list(name)) {
        // Other items are skipped, so positions can shift: ["a", 1, "b"] gives "a", "b".
        if (item.is_string()) texts.push_back(item.get<std::string>());
    }
    return texts;
}

const Json& JsonView::list(std::string_view name) const {
    // Returned by reference, so it must outlive the call.
    static const Json none = Json::array();
    const Json& value = json(name);
    return value.is_array() ? value : none;
}

const Json& JsonView::object(std::string_view name) const {
    static const Json none = Json::object();
    const Json& value = json(name);
    return value.is_object() ? value : none;
}

}  // namespace tavro
