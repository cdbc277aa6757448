#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "imports/file_signs.h"
#include "imports/settings.h"

namespace tavro {

// "12/02/2026 is 12 February 2026 with date_order='day first', and ..." for a date that may begin with its day or like
// `other`.
std::string both_readings(std::string_view date, DateOrder other);

// The order in which an import reads the dates whose column does not show it.
struct FileDateOrder {
    DateOrder order = DateOrder::day_first;
    std::optional<std::string> assumed = {};  // one of them as it is read, where only the usual order speaks for it
    std::optional<DateOrder> earlier = {};    // that of the recipe's earlier files, where it is the other one
};

// What an import tells its rows apart by, as far as it consists of dates.
struct DatedKey {
    std::string open = {};                        // one of them that may be either of two
    std::function<std::string()> rows_that_stay;  // as rows_that_would_stay; empty for a key without dates
};

// One day above 12 settles the whole file. Where there is none, the settings decide, then the earlier files of the
// recipe, and then the usual order. Refuses a file whose dates contradict any of these, or each other without a word of
// the settings, and a recipe's whose key only the usual order would settle: a later file may prove the other one, and
// the same line would then get a second row.
FileDateOrder file_date_order(const std::vector<std::string>& header, const FileSigns& signs,
                              const ImportSettings& settings, const EarlierFiles::Dates& earlier, const DatedKey& key);

}  // namespace tavro
