/*
 * Turns the `streams` list of a connector's definition into the form that is stored, or refuses it
 * with an Error that states the broken rule. check_streams walks the list and gives each stream to
 * check_stream, which starts with the table, because the later checks of types, dates and
 * write-back need the mapped columns and the key found there. The stored object is built anew: the
 * checks copy members by name, so the given stream is not stored wholesale.
 */
#include "connectors/stream_rules.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/text.h"
#include "catalog/tables.h"
#include "connectors/connector.h"
#include "connectors/headers.h"
#include "connectors/package_checks.h"
#include "db/sql.h"
#include "seal/seal_guard.h"
#include "transforms/stream_transforms.h"

// The checks of one stream refuse without its name: check_stream puts it in front.
namespace tavro {

namespace {

using Columns = std::set<std::string, std::less<>>;

// 365 days of 1440 minutes, the longest interval that a schedule may have.
constexpr std::int64_t kMinutesOfAYear = 525600;
// All tables of a definition are made in one transaction, whose time grows with the square of their number and during
// which nobody else writes to the workspace.
constexpr std::size_t kMostStreams = 200;

// Both arguments are evaluated before the call, so a condition has to guard its own dereferences,
// as `mapped && !mapped->empty()` does.
void require(bool holds, std::string_view rule) {
    if (!holds) throw Error(std::string(rule));
}

// Blanks alone do not count as code. The JavaScript itself is not parsed here.
bool is_code(const Json& value) { return value.is_string() && !is_blank(value.text()); }
bool is_path(const Json& value) { return value.is_string() && !value.text().empty(); }

// The columns of an object from columns to paths; absent for anything else.
std::optional<Columns> mapped_columns(const Json& mapping) {
    // Iterating over an object gives its values, so this tests the paths: {id: 'data.id', total:
    // 5} is absent as a whole because 5 is no text. An empty object gives an empty set, so a
    // caller that needs a column has to ask for one.
    if (!mapping.is_object() || !std::ranges::all_of(mapping, is_path)) return std::nullopt;
    Columns columns;
    for (const auto& [column, path] : mapping.items()) columns.insert(column);
    return columns;
}

// The texts of a list; absent for anything else.
std::optional<Columns> listed_columns(const Json& list) {
    // The set drops repeated names, so a caller that minds duplicates has to compare its size with
    // that of the list.
    const auto texts = text_list(list);
    return texts ? std::optional(Columns(texts->begin(), texts->end())) : std::nullopt;
}

// Comes from check_columns, which has made sure that the key is not empty and lies within the
// mapped columns.
struct TableColumns {
    Columns mapped, key;
};

TableColumns check_columns(JsonView stream) {
    const auto mapped = mapped_columns(stream.json("mapping"));
    require(mapped && !mapped->empty(), "mapping: {column: 'dotted.path'}, at least one");
    for (const auto& [column, path] : stream.json("mapping").items()) sql::check_object_name(column, "column");
    const auto key = listed_columns(stream.json("key_columns"));
    // A name that is listed twice shows in the sizes: ['id', 'id'] makes a set of one from a list
    // of two. std::ranges::includes needs sorted ranges, which the sets are.
    require(key && !key->empty() && key->size() == stream.json("key_columns").size() &&
                std::ranges::includes(*mapped, *key),
            "key_columns: at least one column of the mapping");
    return {*mapped, *key};
}

void check_types(const Json& types, const Columns& mapped) {
    constexpr auto rule = "types: {mapped column: text | integer | real | date | datetime | boolean | json}";
    require(types.is_object(), rule);
    // Columns may be left without a type, but a type for a column outside the mapping is refused.
    // is_string stands before get, which would otherwise throw a JSON error in place of the rule.
    for (const auto& [column, type] : types.items())
        require(mapped.contains(column) && type.is_string() && column_type(type.get<std::string>()), rule);
}

// The members that say how the table is made. They are stored as they were given.
void check_table_members(JsonView stream, const Columns& mapped, Json& stored) {
    if (stream.has("types")) check_types(stream.json("types"), mapped);
    for (const auto* key : {"created_at", "updated_at", "deleted_flag"})
        require(!stream.has(key) || mapped.contains(stream.text(key)), fmt::format("{}: a column of the mapping", key));
    // Asks whether a flag can be read, not whether it is set, so false passes as well.
    for (const auto* key : {"raw", "connection_in_key"})
        require(!stream.has(key) || stream.maybe_flag(key), fmt::format("{}: true or false", key));
    // Three of these were checked before this call: target_table by check_target_table, mapping
    // and key_columns by check_columns.
    for (const auto* key : {"target_table", "mapping", "key_columns", "types", "created_at", "updated_at",
                            "deleted_flag", "raw", "connection_in_key"})
        if (stream.has(key)) stored[key] = stream.json(key);
}

Json check_schedule(JsonView schedule, std::int64_t least) {
    // An absent number counts as 0 and is refused whenever `least` is 1 or more. With a least of
    // 15, 15 passes and 14 does not.
    const auto minutes = schedule.count("every_minutes", 0);
    require(minutes >= least && minutes <= kMinutesOfAYear,
            fmt::format("schedule.every_minutes: a whole number from {} to {}", least, kMinutesOfAYear));
    return {{"every_minutes", minutes}};
}

Json check_batching(JsonView batching) {
    constexpr auto rule =
        "batching: {strategy: bulk_endpoint | list_page | export_job | per_record, page_size?, why (required for "
        "per_record)}";
    const auto strategy = batching.text("strategy");
    require(contains({"bulk_endpoint", "list_page", "export_job", "per_record"}, strategy), rule);
    require(!batching.has("page_size") || batching.count("page_size", 0) > 0, rule);
    require(!batching.has("why") || batching.maybe_text("why"), rule);
    // per_record is the one strategy that has to give a reason; the others may leave `why` out.
    require(strategy != "per_record" || !is_blank(batching.text("why")), rule);
    Json stored;
    for (const auto* key : {"strategy", "page_size", "why"})
        if (batching.has(key)) stored[key] = batching.json(key);
    return stored;
}

// The members that say how the stream is run.
void check_run_members(JsonView stream, Json& stored, std::int64_t least_minutes) {
    if (stream.has("incremental")) {
        // Only cursor_field is carried over; anything else inside `incremental` is not stored.
        const auto& field = stream["incremental"].json("cursor_field");
        require(is_path(field), "incremental: {cursor_field: 'dotted.path'}");
        stored["incremental"] = {{"cursor_field", field}};
    }
    if (stream.has("max_pages")) {
        require(stream.maybe_count("max_pages").has_value(), "max_pages: a whole number");
        stored["max_pages"] = stream.json("max_pages");
    }
    if (stream.has("schedule")) stored["schedule"] = check_schedule(stream["schedule"], least_minutes);
    if (stream.has("batching")) stored["batching"] = check_batching(stream["batching"]);
}

Json check_idempotency(JsonView given) {
    Json stored = Json::object();
    for (const auto* key : {"header", "field", "lookup"})
        if (given.has(key)) stored[key] = given.json(key);
    // Exactly one way has to be chosen: {} has size 0 and {header, field} has size 2, so both are
    // refused. {lookup: false} has the right size but fails too, since the flag must be true. The
    // header's spelling is left to the next check.
    require(stored.size() == 1 && (given.has("header") || is_path(given.json("field")) || given.flag("lookup")),
            "write.idempotency: {header} | {field} | {lookup: true}");
    require(!given.has("header") || is_header_name(given.text("header")),
            "write.idempotency.header must be a plain header name (letters, digits, -)");
    return stored;
}

Json check_handlers(JsonView write) {
    constexpr auto rule = "write: {create, update, fetch?}: JavaScript, at least create or update";
    // `fetch` alone is not enough, because it writes nothing by itself.
    require(write.has("create") || write.has("update"), rule);
    Json stored;
    for (const auto* key : {"create", "update", "fetch"}) {
        if (!write.has(key)) continue;
        require(is_code(write.json(key)), rule);
        stored[key] = write.json(key);
    }
    return stored;
}

Json check_write(JsonView write, const TableColumns& columns) {
    auto stored = check_handlers(write);
    if (write.has("idempotency")) stored["idempotency"] = check_idempotency(write["idempotency"]);
    if (write.has("mapping")) {
        const auto mapped = mapped_columns(write.json("mapping"));
        // Bounded from both sides. With the mapped columns id, name and email and the key id, {id,
        // email} passes, {name} lacks the key, and {id, phone} names a column that the stream does
        // not map.
        require(mapped && std::ranges::includes(columns.mapped, *mapped) && std::ranges::includes(*mapped, columns.key),
                "write.mapping: {mapped column: 'dotted.path'}, with every key column");
    }
    if (write.has("columns")) {
        const auto listed = listed_columns(write.json("columns"));
        // The opposite of the rule for `write.mapping`: a key column must be in the mapping but
        // may not be listed here.
        const auto writable = [&](const auto& name) {
            return columns.mapped.contains(name) && !columns.key.contains(name);
        };
        require(listed && std::ranges::all_of(*listed, writable), "write.columns: mapped columns other than the key");
    }
    require(!write.has("rate_per_minute") || write.count("rate_per_minute", 0) >= 1,
            "write.rate_per_minute: a whole number, at least 1");
    for (const auto* key : {"mapping", "columns", "rate_per_minute"})
        if (write.has(key)) stored[key] = write.json(key);
    return stored;
}

void check_target_table(db::Connection& db, const std::string& table) {
    sql::check_object_name(table, "table");
    // A name that is not found passes, since the table may still have to be made.
    const auto found = table_ownership(db, table);
    require(!found || found->kind == "table", fmt::format("'{}' is a view, not a table", table));
}

// The try block is the whole body, so a refusal by any helper comes out as, for example, 'stream
// orders: max_pages: a whole number'. Exceptions of other types pass through unchanged.
Json check_stream(db::Connection& db, JsonView stream, const std::string& name, bool of_mcp_server,
                  const DefinitionRules& rules) try {
    require(is_code(stream.json("code")), "code: JavaScript that defines function run(ctx)");
    Json stored = {{"name", name}, {"code", stream.json("code")}};
    check_target_table(db, stream.text("target_table"));
    const auto columns = check_columns(stream);
    check_table_members(stream, columns.mapped, stored);
    check_run_members(stream, stored, rules.least_schedule_minutes);
    if (stream.has("write")) {
        require(!of_mcp_server, "write: only for a connector with `base_url`");
        stored["write"] = check_write(stream["write"], columns);
    }
    if (stream.has("transform")) stored["transform"] = stream.json("transform");
    // Runs on the stored object, so it has to come after the members and the transform have been
    // copied into it.
    validate_stream_transforms(stored);
    return stored;
} catch (const Error& error) {
    throw Error(fmt::format("stream {}: {}", name, error.what()));
}

}  // namespace

Json check_streams(db::Connection& db, JsonView spec, const DefinitionRules& rules) {
    const auto& streams = spec.list("streams");
    require(!streams.empty() && std::ranges::all_of(streams, &Json::is_object),
            "streams: at least one {name, code, target_table, key_columns, mapping}");
    // Counted before any stream is checked, so a list that is too long costs no look into the
    // database. 200 streams pass and 201 do not.
    if (const auto count = streams.size(); count > kMostStreams)
        throw Error(
            fmt::format("the connector has {} streams: one connector can have at most {}", count, kMostStreams));
    Json stored = Json::array();
    std::set<std::string> names;
    for (JsonView stream : streams) {
        const auto name = stream.text("name");
        // The name is checked before check_stream uses it in its messages, so this refusal and the
        // next come without the prefix.
        require(is_connector_name(name), "stream name: a-z, 0-9, _ ; starts with a letter; 41 characters at most");
        require(names.insert(name).second, fmt::format("two streams are named '{}'", name));
        stored.push_back(check_stream(db, stream, name, is_mcp_connector(spec), rules));
        // Outside the try block of check_stream, hence the name as an argument.
        check_stream_docs(stream, stored.back(), name, rules.local_addresses);
    }
    return stored;
}

}  // namespace tavro
