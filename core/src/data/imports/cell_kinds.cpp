#include "imports/cell_kinds.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/numbers.h"
#include "base/text.h"
#include "imports/cells.h"
#include "imports/dates.h"

namespace tavro {

CellKind cell_kind(std::string_view cell) {
    using enum CellKind;
    const auto is_sign = [](char c) { return static_cast<unsigned char>(c) < 0x80 && !is_alnum(c); };
    cell = trim(cell);
    if (std::ranges::all_of(cell, is_sign)) return blank;
    if (names_no_value(cell) || ascii_iequals(cell, "nan")) return blank;
    if (cell.find_first_of("0123456789") == cell.npos) return text;
    static const RE2 kMonthOrTime(
        R"((19|20)\d\d[-/](0[1-9]|1[0-2])|(0[1-9]|1[0-2])[-/.](19|20)\d\d|\d\d?:\d\d(:\d\d)?)");
    if (RE2::FullMatch(cell, kMonthOrTime) || DateSigns().learn(cell)) return date;
    return NumberSigns().learn(without_unit(cell).number) ? number : text;
}

}  // namespace tavro
