/*
 * Stores a connector's definition as a new version, as the row in force and as a row of the
 * history. Both entry points end in replace_version, which compares the new definition with the
 * one in force and ends what depended on the old one. save_connector_version makes the tables and
 * works out the authors of the code first, while an import brings no tables to make.
 */
#include "connectors/versions.h"

#include <algorithm>

#include "connections/connection_changes.h"
#include "connections/schedules.h"
#include "connections/stream_progress.h"
#include "connectors/owned_tables.h"
#include "definitions/addresses.h"
#include "definitions/code_authors.h"
#include "outbox/bindings.h"
#include "policy/earlier_tables.h"

namespace tavro {

namespace {

// Looks in both tables, so a number is not given out again when the history goes further than the
// row in force: with 3 in force and 5 in the history the next is 6.
std::int64_t next_version(db::Connection& db, std::string_view name) {
    return 1 + db.count(
                   "SELECT max(version) FROM (SELECT version FROM _tavro_connectors WHERE name=?1 "
                   "UNION ALL SELECT version FROM _tavro_connector_versions WHERE name=?1)",
                   name);
}

void save(db::Connection& db, const Person& author, const Connector& connector, const CodeAuthors& authors) {
    const auto spec = json_text(*connector.spec.json);
    db.run(
        "INSERT OR REPLACE INTO _tavro_connectors(name,version,spec,description,updated_at,updated_by) "
        "VALUES(?,?,?,?,datetime('now'),?)",
        connector.name, connector.version, spec, connector.description, author.email);
    db.run(
        "INSERT INTO _tavro_connector_versions(name,version,spec,saved_by,saved_through,code_authors) "
        "VALUES(?,?,?,?,?,?)",
        connector.name, connector.version, spec, author.email, author.client, code_authors_json(authors));
}

// The outbox names a table's rows by the key of its stream, and the rows that a stream brings by another key take the
// place of none. One that comes back to an archive may have had any other key when it filled that table. That ends no
// row, since most have the same.
void end_rows_of_other_keys(db::Connection& db, const std::optional<Connector>& before, const ConnectorSpec& spec) {
    // A connector that is new here has no earlier streams, so each of its tables counts as unknown
    // below.
    const auto earlier = before.value_or(Connector()).spec.streams;
    for (const auto& stream : spec.streams) {
        // Matched by table and not by the stream's name: a stream that is renamed but fills the
        // same table by the same key ends nothing.
        const auto same_table = std::ranges::find(earlier, stream.target_table, &StreamSpec::target_table);
        const bool is_known = same_table != earlier.end();
        if (is_known && same_table->key_columns == stream.key_columns) continue;
        end_entries_of_table(db, stream.target_table);
        if (is_known) note_other_source(db, stream);
    }
}

// Saves the version, and ends whatever must not outlive the one before.
StoredVersion replace_version(db::Connection& db, const Sight& sight, Connector connector, Json tables,
                              const CodeAuthors& authors) {
    // Refers into `connector`, so it must not be used after the move in the return statement.
    const auto& name = connector.name;
    // Has to be read before save, which replaces this row; every comparison below needs the old
    // definition.
    const auto before = find_connector(db, name);
    auto released =
        before ? release_dropped_streams(db, sight, before->spec.streams, connector.spec.streams) : Json::array();
    end_rows_of_other_keys(db, before, connector.spec);
    const bool moved = before && sends_secrets_elsewhere(before->spec, connector.spec);
    if (moved) forget_connector_secrets(db, name);
    // Wider than `moved`: another prefix for a header sign-in keeps the secrets, yet the sign-in
    // counts as redefined.
    if (before && *before->spec.auth.json != *connector.spec.auth.json) sign_in_redefined(db, name);
    save(db, sight.person(), connector, authors);
    auto paused = reset_stream_schedules(db, name, connector.spec);
    sync_writeback_bindings(db, name, connector.spec);
    return {std::move(connector), std::move(tables), std::move(released), std::move(paused), moved};
}

}  // namespace

StoredVersion save_connector_version(db::Connection& db, const Sight& sight, std::string_view name, ConnectorSpec spec,
                                     std::string_view description, std::string_view answered,
                                     const std::stop_token& stop) {
    const auto before = find_connector(db, name).value_or(Connector());
    note_unclaimed_readings(db, before);
    const Author author = {sight.person().email, sight.person().client};
    const auto authors = next_code_authors(code_authors(db, before), before.spec, spec, author, answered);
    // Needs the streams before `spec` is moved into the connector below.
    auto tables = ensure_connector_tables(db, sight, spec.streams, stop);
    Connector connector{std::string(name), next_version(db, name), std::move(spec), std::string(description)};
    return replace_version(db, sight, std::move(connector), std::move(tables), authors);
}

StoredVersion save_imported_version(db::Connection& db, Connector connector) {
    const Person importer = {.email = std::string(kImporter), .rights = {"destructive"}};
    // An imported version 7 stays 7 when the next one here would be 3, and becomes 9 when that
    // would be 9.
    connector.version = std::max(connector.version, next_version(db, connector.name));
    const auto authors = next_code_authors({}, {}, connector.spec, {importer.email}, "");
    return replace_version(db, Sight::without_policy(importer), std::move(connector), Json::array(), authors);
}

}  // namespace tavro
