#include "policy/sight.h"

namespace tavro {

bool Sight::sees(std::string_view table) const {
    return !person_.hides_table(table) && (!granted_ || find_table(*granted_, table));
}

bool Sight::sees(std::string_view table, std::string_view column) const {
    return !person_.hides_column(table, column) && (!granted_ || granted_column(table, column));
}

bool Sight::sees_every_row(std::string_view table) const {
    if (!granted_) return true;
    const auto* granted = find_table(*granted_, table);
    return granted && granted->every_row;
}

bool Sight::rests_on(std::string_view table) const {
    const auto* granted = granted_ ? find_table(*granted_, table) : nullptr;
    return granted && granted->decides;
}

std::optional<std::string> Sight::mask(std::string_view table, std::string_view column) const {
    const auto* granted = granted_column(table, column);
    return granted ? granted->mask : std::nullopt;
}

const VisibleColumn* Sight::granted_column(std::string_view table, std::string_view column) const {
    const auto* granted = granted_ ? find_table(*granted_, table) : nullptr;
    return granted ? granted->find(column) : nullptr;
}

}  // namespace tavro
