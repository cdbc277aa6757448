#include "govern/probed_tables.h"

#include "base/crypto.h"
#include "base/text.h"
#include "db/sql.h"

namespace tavro {

Schema read_schema(db::Connection& db) {
    Schema schema{.tables = user_tables(db), .definitions = {}};
    for (auto& row : db.query("SELECT name, sql FROM main.sqlite_master WHERE type IN ('table','view')"))
        schema.definitions.emplace(ascii_lower(row.view(0)), row.text(1));
    return schema;
}

// Whatever else a policy's view comes to be made from joins the digest, or its change is never probed.
// (RecheckOfKeys.ProbesOnlyThePoliciesWhoseTablesChanged)
TableDigests table_digests(const PolicySpec& spec, const RowScopes& scopes, const Schema& schema) {
    TableDigests digests;
    for (const auto& [table, columns] : schema.tables) {
        if (!spec.shows_table(table)) continue;
        const auto filter = scopes.filters.find(table);
        std::string origin = filter == scopes.filters.end() ? "" : filter->second;
        // A word of the condition that only looks like a table's name costs a needless probe at most.
        auto names = sql::words(origin);
        names.insert(ascii_lower(table));
        for (const auto& name : names)
            if (const auto found = schema.definitions.find(name); found != schema.definitions.end())
                origin += '\n' + found->second;
        digests[table] = hex(sha256(origin));
    }
    return digests;
}

std::set<std::string> changed_tables(const TableDigests& digests, const Json& passed) {
    std::set<std::string> changed;
    for (const auto& [table, digest] : digests)
        if (member(passed, table) != digest) changed.insert(table);
    return changed;
}

}  // namespace tavro
