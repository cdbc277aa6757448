#pragma once

#include <optional>
#include <string>
#include <vector>

#include "imports/file_signs.h"
#include "imports/settings.h"

namespace tavro {

// The order in which an import reads the dates whose column does not show it.
struct FileDateOrder {
    DateOrder order = DateOrder::day_first;
    std::optional<std::string> assumed = {};  // one of them as it is read, where only the usual order speaks for it
};

// One day above 12 settles the whole file. Where there is none, the settings decide, then the earlier files of the
// recipe, and then the usual order. Refuses a file whose dates contradict any of these, or each other without a word of
// the settings.
FileDateOrder file_date_order(const std::vector<std::string>& header, const FileSigns& signs,
                              const ImportSettings& settings);

}  // namespace tavro
