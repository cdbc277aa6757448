#include "seal/closed_tables.h"

#include <fmt/format.h>

namespace tavro {

namespace {

// Under this name the connection keeps them.
constexpr const char* kClosed = "closed tables";

TableNames* stored_names(db::Connection& db) {
    return static_cast<TableNames*>(sqlite3_get_clientdata(db.handle(), kClosed));
}

TableNames& names_to_change(db::Connection& db) {
    if (auto* names = stored_names(db)) return *names;
    const auto destroy = [](void* held) { delete static_cast<TableNames*>(held); };
    auto* names = new TableNames;
    if (const int code = sqlite3_set_clientdata(db.handle(), kClosed, names, destroy))
        throw db::Error(sqlite3_errstr(code), code);
    return *names;
}

}  // namespace

const TableNames& closed_tables(db::Connection& writer) {
    static const TableNames none;
    const auto* names = stored_names(writer);
    return names ? *names : none;
}

void close_tables(db::Connection& writer, const std::vector<std::string>& tables) {
    for (const auto& table : tables)
        if (closed_tables(writer).contains(table)) throw Error(fmt::format("'{}' is being dropped already", table));
    names_to_change(writer).insert(tables.begin(), tables.end());
}

void open_table(db::Connection& writer, std::string_view table) {
    auto* names = stored_names(writer);
    if (!names) return;
    if (const auto found = names->find(table); found != names->end()) names->erase(found);
}

}  // namespace tavro
