#include "transfer/contents.h"

#include <fmt/format.h>

#include <set>

#include "base/text.h"
#include "db/sql.h"
#include "transfer/copying.h"

namespace tavro {

namespace {

// The names of the system's own tables and triggers are among those that no agent could give a table.
void check_imported_name(std::string_view name) try {
    constexpr std::string_view kActive = "_active";
    // The generated view of a stream's table may be longer than a chosen name.
    const auto chosen = name.ends_with(kActive) ? name.substr(0, name.size() - kActive.size()) : name;
    sql::check_object_name(ascii_lower(chosen), "table");
} catch (const Error&) {
    refuse_imported_name(name);
}

// On attaching a file, SQLite makes sure that each stored definition only defines the object that it is listed for. But
// it skips an "IF NOT EXISTS" for a name that is taken, and such a definition could select from the workspace's tables.
void refuse_repeated_names(db::Connection& db) {
    std::set<std::string> taken;
    for (auto& row : db.query("SELECT name FROM src.sqlite_master WHERE type IS NOT 'trigger'")) {
        // SQLite reads a name up to its first zero byte.
        const auto name = row.view(0).substr(0, row.view(0).find('\0'));
        if (!taken.insert(ascii_lower(name)).second) refuse_imported_name(name);
    }
}

// The file's definitions run without an authorizer, so these queries are all that stops them. Each names objects that
// Tavro never makes, and that would act on the workspace's own tables.
constexpr const char* kIntruders[] = {
    // A foreign key to the people or the secrets would forbid removing them.
    "SELECT t.name FROM src.sqlite_master t, pragma_foreign_key_list(t.name,'src') WHERE t.type='table'",
    // This function copies whole databases, and no authorizer hears of a call in a column's default or check.
    "SELECT name FROM src.sqlite_master WHERE instr(lower(sql),'sqlcipher_export')",
    // An index shares its names with the tables, also with those that the workspace makes later.
    "SELECT name FROM src.sqlite_master WHERE type='index' AND name GLOB '_*' AND tbl_name NOT GLOB '_*'",
};

}  // namespace

void refuse_imported_name(std::string_view name) { throw Error(fmt::format("import: '{}' cannot be imported", name)); }

TransferContents checked_transfer_contents(db::Connection& db) {
    // SQLite opens an empty file under any key.
    if (!file_has_table(db, "_tavro_tables")) throw Error(kDamagedTransfer);
    refuse_repeated_names(db);
    for (const auto* intruders : kIntruders)
        if (const auto name = db.find<std::string>(intruders)) refuse_imported_name(*name);

    TransferContents contents;
    for (auto& row : db.query("SELECT name, kind FROM src._tavro_tables ORDER BY kind DESC, name")) {
        check_imported_name(row.view(0));
        if (row.view(1) != "table" && row.view(1) != "view") refuse_imported_name(row.view(0));
        (row.view(1) == "table" ? contents.tables : contents.views).push_back(row.text(0));
        contents.all.push_back(row.text(0));
    }
    return contents;
}

}  // namespace tavro
