#include "db/value_forms.h"

#include <cmath>

#include "base/text.h"

namespace tavro::db {

std::optional<std::string> text_of(const Value& value) {
    if (const auto* text = std::get_if<std::string>(&value)) return *text;
    if (const auto* integer = std::get_if<std::int64_t>(&value)) return std::to_string(*integer);
    if (const auto* real = std::get_if<double>(&value)) return number_text(*real);
    return std::nullopt;
}

Json json_of(const Value& value) {
    if (const auto* text = std::get_if<std::string>(&value)) return *text;
    if (const auto* integer = std::get_if<std::int64_t>(&value)) return *integer;
    if (const auto* real = std::get_if<double>(&value); real && std::isfinite(*real)) return *real;
    return nullptr;
}

}  // namespace tavro::db
