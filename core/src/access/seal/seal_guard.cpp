#include "seal/seal_guard.h"

#include <fmt/format.h>

#include "seal/closed_tables.h"

namespace tavro {

namespace {

std::optional<std::string> writeback_refusal(std::string_view table, const WritebackTable& binding,
                                             std::string_view action, bool may_push) {
    const auto &connector = binding.connector, &stream = binding.stream, &state = binding.state;
    if (action == "DELETE") {
        return fmt::format(
            "refused (DELETE): deleting a row of '{}' would not delete the record at the provider; write-back creates "
            "and updates only in this release. Ask the person to delete it in the tool, the next full sync marks it "
            "deleted here.",
            table);
    }
    if (!may_push) {
        return fmt::format(
            "refused ({}): '{}' is written back to {}.{}: that needs the right 'push' (write back to the tool) on top "
            "of 'write'. Your rights do not include it; the administrator grants it, no tool can.",
            action, table, connector, stream);
    }
    if (state == "on") return std::nullopt;
    if (state == "requested") {
        return fmt::format(
            "refused ({}): write-back for {}.{} is requested but not enabled yet: a person enables it in the console "
            "(Write-back) after seeing the dry run of the exact provider request.",
            action, connector, stream);
    }
    if (state == "stale") {
        return fmt::format(
            "refused ({0}): the write handler of {1}.{2} changed after a person approved it: "
            "`connector_write_request_enable(connector='{1}', stream='{2}')` runs a new dry run and asks again.",
            action, connector, stream);
    }
    return fmt::format(
        "refused ({0}): write-back is off for {1}.{2}: `connector_write_request_enable(connector='{1}', "
        "stream='{2}')` runs a dry run of the write handler and asks a person to enable it (nothing is sent until "
        "then).",
        action, connector, stream);
}

constexpr std::string_view kOwnerships =
    "SELECT name, kind, owner, sealed_at IS NOT NULL, detached_at IS NOT NULL FROM _tavro_tables";

TableOwnership ownership_of(const db::Statement& row) {
    return {row.text(1), row.maybe_text(2), row.integer(3) != 0, row.integer(4) != 0};
}

}  // namespace

std::string sealed_write_refusal(std::string_view table, const SealedTable& sealed, std::string_view action) {
    if (sealed.is_dropped)
        return fmt::format("refused ({}): '{}' is being dropped, as soon as a copy of the space is made", action,
                           table);
    const std::string_view owner = sealed.owner;
    const auto colon = owner.find(':');
    const auto kind = colon == owner.npos ? std::string_view() : owner.substr(0, colon);
    const auto rest = colon == owner.npos ? std::string_view() : owner.substr(colon + 1);
    if (sealed.detached) {
        return fmt::format(
            "refused ({}): '{}' is the read-only archive of the detached tool {}: it cannot be written. Re-attach the "
            "tool with `connector_define` (same connector and stream) to resume, or copy what you need into a plain "
            "table.",
            action, table, rest);
    }
    if (kind == "import") {
        return fmt::format(
            "refused ({0}): '{1}' belongs to {2} (the import recipe '{3}'): only that recipe loads it. Import with "
            "`import_run(recipe='{3}')`, or create a plain table (or a master view over it) for your own data. "
            "`import_recipe_save(name='{3}', remove=true)` takes the recipe away, and the table is open to all again.",
            action, table, owner, rest);
    }
    if (kind == "connector") {
        return fmt::format(
            "refused ({}): '{}' is a sealed table owned by {}: only the stream {} writes to it (to write back to the "
            "provider, the stream must declare a `write` handler and a person must enable it: "
            "`workspace_guide(topic='writes')`). To add or change a field, change the stream mapping "
            "(`connector_stream_set`). To add your own data or combine tools, create a plain table or a master (a "
            "persisted view: `view_define(materialize=true)`) joined to it; hand corrections go in an overlay table "
            "joined by the master. See `workspace_guide(topic='sealed')`.",
            action, table, owner, rest);
    }
    return fmt::format(
        "refused ({}): '{}' is a sealed table owned by {}: only its owner writes to it. See "
        "`workspace_guide(topic='sealed')`.",
        action, table, owner);
}

std::optional<TableOwnership> table_ownership(db::Connection& db, std::string_view table) {
    for (auto& row : db.query(fmt::format("{} WHERE name=?", kOwnerships), table)) return ownership_of(row);
    return std::nullopt;
}

std::map<std::string, TableOwnership> table_ownerships(db::Connection& db) {
    std::map<std::string, TableOwnership> ownerships;
    for (auto& row : db.query(kOwnerships)) ownerships.emplace(row.text(0), ownership_of(row));
    return ownerships;
}

SealedTables sealed_tables(db::Connection& db) {
    SealedTables tables;
    for (auto& row : db.query("SELECT name, coalesce(owner,''), detached_at IS NOT NULL FROM _tavro_tables "
                              "WHERE sealed_at IS NOT NULL AND kind='table'"))
        tables[row.text(0)] = {row.text(1), row.integer(2) != 0};
    for (const auto& name : closed_tables(db)) tables[name].is_dropped = true;
    return tables;
}

WritebackTables writeback_tables(db::Connection& db) {
    WritebackTables tables;
    // A person approved one version of the write handler: "on" counts for that one only.
    for (auto& row : db.query(R"sql(
SELECT t.name, w.connector, w.stream,
    CASE WHEN w.state='on' AND coalesce(w.hash,'')<>coalesce(w.approved_hash,'') THEN 'stale' ELSE w.state END,
    w.approved_hash, w.enabled_by
FROM _tavro_writeback w JOIN _tavro_tables t ON t.owner = 'connector:' || w.connector || '/' || w.stream
    AND t.sealed_at IS NOT NULL AND t.detached_at IS NULL AND t.kind = 'table')sql"))
        tables[row.text(0)] = {row.text(1), row.text(2), row.text(3), row.text(4), row.maybe_text(5)};
    return tables;
}

std::optional<std::string> SealGuard::refusal(std::string_view table, std::string_view action) const {
    const auto entry = sealed.find(table);
    if (entry == sealed.end()) return std::nullopt;
    const auto& [name, seal] = *entry;
    if (seal.is_dropped) return sealed_write_refusal(name, seal, action);
    if (writer && !seal.detached && *writer == seal.owner && !writer->empty()) return std::nullopt;
    if (!writer && !seal.detached) {
        if (const auto binding = write_back.find(table); binding != write_back.end())
            return writeback_refusal(name, binding->second, action, may_push);
    }
    return sealed_write_refusal(name, seal, action);
}

SealGuard seal_guard(db::Connection& db, std::optional<std::string> writer, bool may_push) {
    return {.writer = std::move(writer),
            .may_push = may_push,
            .sealed = sealed_tables(db),
            .write_back = writeback_tables(db)};
}

}  // namespace tavro
