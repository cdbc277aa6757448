#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"

// Judges the transfer file, which is attached as "src", before anything of it runs in the workspace.
namespace tavro {

inline constexpr const char* kDamagedTransfer = "import: the file is damaged: export the space again";

// The names in the file's catalogue.
struct TransferContents {
    std::vector<std::string> all, tables, views;
};

// Refuses a file that is no export, and one whose objects would reach beyond themselves.
TransferContents checked_transfer_contents(db::Connection& db);

// "import: '<name>' cannot be imported"
[[noreturn]] void refuse_imported_name(std::string_view name);

}  // namespace tavro
