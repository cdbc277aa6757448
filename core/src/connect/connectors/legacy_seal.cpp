/*
 * Turns a plain table that a connector stream names into a sealed one, all inside one write. The
 * checks come first: the right, the table as the caller sees it, its stream, its owner and its
 * columns. Only then are the columns added, the rows keyed, the owner set and the triggers and the
 * view built. A table that is sealed already gets an answer without a change and without an audit
 * entry.
 */
#include "connectors/legacy_seal.h"

#include <fmt/format.h>

#include "base/text.h"
#include "catalog/history.h"
#include "catalog/ownership.h"
#include "catalog/stream_tables.h"
#include "db/sql.h"
#include "definitions/whole_sight.h"
#include "defs/visible_definitions.h"

namespace tavro {

namespace {

// Compares the table's real columns with the mapping, leaving out `id` and names that start with
// an underscore. With `name` and `email` mapped, a table of `id`, `name`, `phone` and `_loaded_at`
// is refused for `phone` alone. The missing `email` is no reason to refuse, since
// stream_table_extend adds what is lacking. The message lists all unmapped columns at once.
void check_columns(db::Connection& db, const StreamSpec& stream) {
    std::vector<std::string> unmapped;
    for (const auto& column : sql::table_columns(db, stream.target_table))
        if (!column.name.starts_with('_') && column.name != "id" && !contains(stream.mapping, column.name))
            unmapped.push_back(column.name);
    if (unmapped.empty()) return;
    throw Error(fmt::format(
        "'{}' cannot be sealed: it has columns the stream does not map: {}. A sealed table has exactly the shape of "
        "its stream mapping. Add those fields to the stream mapping (`connector_stream_set`), or move that data to an "
        "overlay table joined by a master view, then call `table_seal` again.",
        stream.target_table, join(unmapped, ", ")));
}

// The table's own columns count here, not the mapped ones: the refusals name them and tell of their values.
void require_table_whole(db::Connection& db, const Sight& sight, StreamSpec stream) {
    // The stream came by value, so this changes a copy. The caller's own keeps the mapping that
    // check_columns compares with afterwards.
    stream.mapping.clear();
    for (const auto& column : sql::table_columns(db, stream.target_table))
        if (!column.name.starts_with('_')) stream.mapping.push_back(column.name);
    require_stream_whole(sight, stream);
}

StreamSpec stream_to_seal_to(db::Connection& db, const Sight& sight, const std::string& table,
                             const TableOwnership& ownership) {
    const auto stream = stream_for_table(db, table);
    if (!stream) {
        throw Error(fmt::format(
            "no connector stream names '{}': only a table filled by a stream is sealed. A plain table stays free.",
            table));
    }
    // Has to stand before the refusals below, because their texts give away the owner and the
    // column names.
    require_table_whole(db, sight, *stream);
    // A table without an owner passes, and so does one that was recorded for this stream without a
    // seal.
    if (ownership.owner && ownership.owner != stream->owner()) {
        throw Error(fmt::format("'{}' is owned by {}, not by the stream {}/{}: one owner per table", table,
                                *ownership.owner, stream->connector, stream->name));
    }
    check_columns(db, *stream);
    return *stream;
}

// Gives the rows that are there the `_source_id` which the stream would give them, and the table the stream's key.
void key_by_source_id(db::Connection& db, const StreamSpec& stream) {
    const auto table = sql::ident(stream.target_table);
    const auto key = sql::idents(stream.key_columns);
    // One key column gives its plain text, so 42 becomes '42'. Several give a JSON array in the
    // order of `key_columns`, so 'a' and 7 become '["a",7]'. The form must equal what the stream
    // gives its records, or a run would not find these rows again.
    const auto source_id =
        stream.key_columns.size() == 1 ? fmt::format("CAST({} AS TEXT)", key) : fmt::format("json_array({})", key);
    // Ids that are set already stay. Two rows with the same key get the same id here, and the
    // unique index below then cannot be created, so the sealing fails.
    db.run(fmt::format("UPDATE {} SET _source_id={} WHERE _source_id IS NULL", table, source_id));
    db.run(fmt::format("UPDATE {} SET _seen_at=_loaded_at WHERE _seen_at IS NULL AND _loaded_at IS NOT NULL", table));

    const auto index = [&](std::string_view kind, const char* suffix, std::string_view columns) {
        db.run(fmt::format("CREATE {} IF NOT EXISTS {} ON {}({})", kind, sql::ident(stream.target_table + suffix),
                           table, columns));
    };
    // table_keyed_by_connection takes the name "_mkey" as proof that the connection is part of the key.
    if (stream.connection_in_key) {
        // Here the same source id may stand once for each connection.
        index("UNIQUE INDEX", "_mkey", "_source_id,_connection");
    } else {
        index("UNIQUE INDEX", "_msid", "_source_id");
    }
    index("INDEX", "_mrun", "_connection,_import_id");
}

Json seal_legacy_table(db::Connection& db, const Sight& sight, const StreamSpec& stream) {
    const auto& table = stream.target_table;
    const auto added = stream_table_extend(db, stream);
    // The history triggers are away while the rows get their keys, so that this filling is not
    // recorded as changes of the data. They are created again once the columns are final.
    drop_history_triggers(db, table);
    key_by_source_id(db, stream);
    set_table_owner(db, sight, table, stream.owner(), Seal::owner);
    create_history_triggers(db, table);
    stream_active_view_create(db, table);
    return {{"table", table},
            {"sealed", true},
            {"owner", stream.owner()},
            {"columns_added", added},
            {"view", table + "_active"},
            {"note",
             "from now on only the stream writes here; `_connection` is 'default' for the rows already loaded; compose "
             "with a master view"}};
}

}  // namespace

Json table_seal(const Caller& caller, const std::string& table) {
    require_right(caller.person, "schema");
    const Sight& sight = caller.sight();
    VisibleDefinitions visible(caller);
    bool changed = false;
    auto answer = with_writer(caller.store, caller.person.email, [&](db::Connection& db) -> Json {
        const auto found = seen_object(db, sight, visible, table);
        if (!found) throw Error(fmt::format("table '{}' unknown (`workspace_describe` lists the tables)", table));
        if (found->kind != "table")
            throw Error(fmt::format("'{}' is a view: only tables filled by a connector stream are sealed", table));
        if (found->sealed) {
            return {{"table", table},
                    {"sealed", true},
                    {"note", "already sealed"},
                    {"owner", found->owner ? Json(*found->owner) : Json()}};
        }
        changed = true;
        return seal_legacy_table(db, sight, stream_to_seal_to(db, sight, table, *found));
    });
    if (changed) record_audit(caller.store, caller.person.email, "table_seal", "ok", table);
    return answer;
}

}  // namespace tavro
