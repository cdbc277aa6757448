/*
 * Checks the `streams` of a definition and builds the form in which they are stored, stopping at
 * the first refusal. check_streams looks at the list as a whole, then makes one StreamChecks for
 * each stream, which copies over only the members it knows. Within a stream the order matters: the
 * mapping and the key are found first, and the checks of types, markers and writes compare with
 * them. The origin and package fields are added last, to the entry already in the result.
 */
#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/text.h"
#include "catalog/tables.h"
#include "db/column_types.h"
#include "db/sql.h"
#include "definitions/connector.h"
#include "definitions/headers.h"
#include "definitions/package_checks.h"
#include "definitions/validation.h"
#include "seal/seal_guard.h"
#include "transforms/stream_transforms.h"

// The checks of one stream refuse without its name: checked_stream puts it in front.
namespace tavro {

namespace {

using Columns = std::set<std::string, std::less<>>;

// 365 * 24 * 60, the longest interval that a schedule may have.
constexpr std::int64_t kMinutesOfAYear = 525600;
// All tables of a definition are made in one transaction, whose time grows with the square of their number and during
// which nobody else writes to the workspace.
constexpr std::size_t kMostStreams = 200;

void require(bool holds, std::string_view rule) {
    if (!holds) throw Error(std::string(rule));
}

// Code must hold more than blanks, while a path in is_path only has to be non-empty.
bool is_code(const Json& value) { return value.is_string() && !is_blank(value.text()); }
bool is_path(const Json& value) { return value.is_string() && !value.text().empty(); }

// The columns of an object from columns to paths; absent for anything else.
std::optional<Columns> mapped_columns(const Json& mapping) {
    // all_of holds for an empty object, so that gives an empty set and not an absent one. A caller
    // that needs a column must test for it, as StreamChecks::mapping does.
    if (!mapping.is_object() || !std::ranges::all_of(mapping, is_path)) return std::nullopt;
    Columns columns;
    for (const auto& [column, path] : mapping.items()) columns.insert(column);
    return columns;
}

// The texts of a list; absent for anything else.
std::optional<Columns> listed_columns(const Json& list) {
    // The set sorts the texts, which std::ranges::includes relies on below, and drops repeated
    // ones. A caller that minds repeats has to compare the sizes.
    const auto texts = text_list(list);
    return texts ? std::optional(Columns(texts->begin(), texts->end())) : std::nullopt;
}

// Types may be given for some of the mapped columns only, but not for a column outside the
// mapping. is_string stands before get, so that a value of another kind is refused with the rule.
void check_types(const Json& types, const Columns& mapped) {
    constexpr auto rule = "types: {mapped column: text | integer | real | date | datetime | boolean | json}";
    require(types.is_object(), rule);
    for (const auto& [column, type] : types.items())
        require(mapped.contains(column) && type.is_string() && column_type(type.get<std::string>()), rule);
}

// Exactly one of the three ways may be given: a header together with a field makes the size 2 and
// is refused. `lookup: false` is refused as well, since it names no way at all.
Json check_idempotency(JsonView given) {
    Json stored = Json::object();
    for (const auto* key : {"header", "field", "lookup"})
        if (given.has(key)) stored[key] = given.json(key);
    require(stored.size() == 1 && (given.has("header") || is_path(given.json("field")) || given.flag("lookup")),
            "write.idempotency: {header} | {field} | {lookup: true}");
    // The check above lets any header through, so its form is tested here.
    require(!given.has("header") || is_header_name(given.text("header")),
            "write.idempotency.header must be a plain header name (letters, digits, -)");
    return stored;
}

constexpr auto kHandlers = "write: {create, update, fetch?}: JavaScript, at least create or update";

// With the stream's columns id, name and total and the key id, a mapping of id and name passes.
// One of name alone lacks the key, and one with a column `note` goes beyond the stream's mapping.
Json check_write_mapping(const Json& value, const Columns& all, const Columns& key) {
    const auto mapped = mapped_columns(value);
    require(mapped && std::ranges::includes(all, *mapped) && std::ranges::includes(*mapped, key),
            "write.mapping: {mapped column: 'dotted.path'}, with every key column");
    return value;
}

// Key columns are refused here, though check_write_mapping demands them. The list is stored as it
// was given, with its order and repeats, because the set serves only the comparison.
Json check_written_columns(const Json& value, const Columns& all, const Columns& key) {
    const auto listed = listed_columns(value);
    const auto writable = [&](const auto& name) { return all.contains(name) && !key.contains(name); };
    require(listed && std::ranges::all_of(*listed, writable), "write.columns: mapped columns other than the key");
    return value;
}

// The write handlers of a stream with these mapped columns and this key.
Json check_write(JsonView write, const Columns& mapped, const Columns& key) {
    // `fetch` alone is not enough, since it writes nothing. This also makes sure that at least one
    // handler is stored below.
    require(write.has("create") || write.has("update"), kHandlers);
    Json stored;
    for (const auto* handler : {"create", "update", "fetch"}) {
        require(!write.has(handler) || is_code(write.json(handler)), kHandlers);
        keep_member(stored, handler, write.json(handler));
    }
    if (write.has("idempotency")) stored["idempotency"] = check_idempotency(write["idempotency"]);
    if (write.has("mapping")) stored["mapping"] = check_write_mapping(write.json("mapping"), mapped, key);
    if (write.has("columns")) stored["columns"] = check_written_columns(write.json("columns"), mapped, key);
    // A value from which no whole number can be read counts as 0, and so fails the same test as 0
    // or -5.
    require(!write.has("rate_per_minute") || write.maybe_integer("rate_per_minute").value_or(0) >= 1,
            "write.rate_per_minute: a whole number, at least 1");
    keep_member(stored, "rate_per_minute", write.json("rate_per_minute"));
    return stored;
}

// Checks one stream, member by member. The later checks rest on what the earlier ones have found.
class StreamChecks {
  public:
    StreamChecks(db::Connection& db, const std::string& name, bool of_mcp_server, const DefinitionRules& rules)
        : db_(db), name_(name), of_mcp_server_(of_mcp_server), rules_(rules) {}

    // One object serves one stream: the result is built up in stored_ and moved out at the end.
    // The try block spans the whole body, so the refusal of any check below gets the name of the
    // stream in front.
    Json stored(JsonView stream) try {
        const auto keep = [&](const char* name, Json value) { keep_member(stored_, name, std::move(value)); };
        const auto given = [&](const char* name) -> const Json& { return stream.json(name); };
        // `fits` and `rule` are worked out before the call even if the member is absent, so they
        // must be computable then too. Absence itself is not refused.
        const auto keep_if = [&](const char* name, bool fits, std::string_view rule) {
            require(!stream.has(name) || fits, rule);
            keep(name, given(name));
        };
        // Unlike keep_if, runs the check only if the member is given, and stores what the check
        // returns, which may be less than what was given.
        const auto keep_checked = [&](const char* name, Json (StreamChecks::*check)(JsonView)) {
            if (stream.has(name)) keep(name, (this->*check)(given(name)));
        };
        require(is_code(given("code")), "code: JavaScript that defines function run(ctx)");
        keep("name", name_);
        keep("code", given("code"));
        keep("target_table", target_table(given("target_table")));
        // Fills mapped_, which key_columns, check_types, the markers and write compare with. Moved
        // below them, they would find no columns and refuse valid streams.
        keep("mapping", mapping(given("mapping")));
        keep("key_columns", key_columns(given("key_columns")));
        if (stream.has("types")) check_types(given("types"), mapped_);
        keep("types", given("types"));
        for (const auto* marker : {"created_at", "updated_at", "deleted_flag"})
            keep_if(marker, mapped_.contains(stream.text(marker)), fmt::format("{}: a column of the mapping", marker));
        // is_boolean admits only true and false themselves, not 0, 1 or a text such as "true".
        for (const auto* flag : {"raw", "connection_in_key"})
            keep_if(flag, given(flag).is_boolean(), fmt::format("{}: true or false", flag));
        keep_checked("incremental", &StreamChecks::incremental);
        keep_if("max_pages", stream.maybe_count("max_pages").has_value(), "max_pages: a whole number");
        keep_checked("schedule", &StreamChecks::schedule);
        keep_checked("batching", &StreamChecks::batching);
        keep_checked("write", &StreamChecks::write);
        // Must stay last: it reads the stream from stored_, so the table, mapping and types have
        // to be in there already.
        keep_checked("transform", &StreamChecks::transform);
        return std::move(stored_);
    } catch (const Error& error) {
        throw Error(fmt::format("stream {}: {}", name_, error.what()));
    }

  private:
    Json target_table(const Json& value) {
        const auto table = text_or_empty(value);
        sql::check_object_name(table, "table");
        // A name that is not taken passes, since the table can still be made. A taken one must
        // belong to a table, because rows cannot be brought into a view under that name.
        const auto found = table_ownership(db_, table);
        require(!found || found->kind == "table", fmt::format("'{}' is a view, not a table", table));
        return value;
    }
    Json mapping(const Json& value) {
        const auto mapped = mapped_columns(value);
        require(mapped && !mapped->empty(), "mapping: {column: 'dotted.path'}, at least one");
        for (const auto& [column, path] : value.items()) sql::check_object_name(column, "column");
        // Set only once every column name has passed, so the later checks compare with valid names
        // alone.
        mapped_ = *mapped;
        return value;
    }
    Json key_columns(const Json& value) {
        // The sizes differ if a column is repeated: ["id", "id"] gives a set of 1 against a list
        // of 2 and is refused.
        const auto key = listed_columns(value);
        require(key && !key->empty() && key->size() == value.size() && std::ranges::includes(mapped_, *key),
                "key_columns: at least one column of the mapping");
        key_ = *key;
        return value;
    }
    Json incremental(JsonView incremental) {
        const auto& field = incremental.json("cursor_field");
        require(is_path(field), "incremental: {cursor_field: 'dotted.path'}");
        return {{"cursor_field", field}};
    }
    Json schedule(JsonView schedule) {
        const auto least = rules_.least_schedule_minutes;
        // A missing every_minutes counts as 0. Both ends are allowed: with a least of 15, 14 is
        // refused, 15 and 525600 pass, and 525601 is refused.
        const auto minutes = schedule.count("every_minutes", 0);
        require(minutes >= least && minutes <= kMinutesOfAYear,
                fmt::format("schedule.every_minutes: a whole number from {} to {}", least, kMinutesOfAYear));
        return {{"every_minutes", minutes}};
    }
    Json batching(JsonView batching) {
        constexpr auto rule =
            "batching: {strategy: bulk_endpoint | list_page | export_job | per_record, page_size?, why (required for "
            "per_record)}";
        const auto strategy = batching.text("strategy");
        require(contains({"bulk_endpoint", "list_page", "export_job", "per_record"}, strategy), rule);
        require(!batching.has("page_size") || batching.count("page_size", 0) > 0, rule);
        require(!batching.has("why") || batching.maybe_text("why"), rule);
        // A call for each record has to be explained with more than blanks. The other strategies
        // may leave `why` out.
        require(strategy != "per_record" || !is_blank(batching.text("why")), rule);
        Json stored;
        for (const auto* key : {"strategy", "page_size", "why"})
            if (batching.has(key)) stored[key] = batching.json(key);
        return stored;
    }

    // Relies on mapping and key_columns having run, since check_write compares the written columns
    // with both.
    Json write(JsonView write) {
        require(!of_mcp_server_, "write: only for a connector with `base_url`");
        return check_write(write, mapped_, key_);
    }
    Json transform(JsonView transforms) {
        // Works on a copy, so stored_ stays as it is. The connector's name is left empty, because
        // only the shape of the stream is wanted. The parsed form is thrown away after the checks,
        // and the transforms are stored as they were given.
        Json stream = stored_;
        stream["transform"] = transforms.json();
        const auto shape = read_stream("", std::move(stream));
        for (const auto& transform : validate_stream_transforms(shape)) check_result_type(shape, transform);
        return transforms.json();
    }
    // A table that exists keeps the types of its columns, whatever the definition says.
    void check_result_type(const StreamSpec& shape, const StreamTransform& transform) {
        const auto& [column, found, arguments] = transform;
        // Absent if the database has no such column; then the type that the definition gives
        // counts. If the table has `total` as text and the transform gives integer, it is refused
        // even if `types` says integer, and the advice is a new column. Without a stored column,
        // the advice is to correct `types`.
        const auto stored = type_of_column(db_, shape.target_table, column);
        const auto type = stored.value_or(shape.type_of(column)), gives = std::string(found.transform.gives);
        if (type == gives) return;
        throw Error(fmt::format(
            "column '{}' has the type {}, and what '{}' gives fits only the type {}: {}", column, type,
            pack_transform_name(found.pack, found.transform), gives,
            stored ? fmt::format("the table '{}' keeps its types, so map the field to a new column", shape.target_table)
                   : "name that one in `types`"));
    }

    db::Connection& db_;
    // Held by reference, so the name must outlive this object. In check_streams it does, as the
    // object is a temporary within one statement.
    const std::string& name_;
    const bool of_mcp_server_;
    const DefinitionRules& rules_;
    // Empty until mapping and key_columns have run.
    Columns mapped_, key_;
    Json stored_;
};

}  // namespace

Json check_streams(db::Connection& db, JsonView spec, const DefinitionRules& rules) {
    const auto& streams = spec.list("streams");
    require(!streams.empty() && std::ranges::all_of(streams, &Json::is_object),
            "streams: at least one {name, code, target_table, key_columns, mapping}");
    // Counted before any stream is checked, so that a list that is too long costs no database
    // lookups.
    if (const auto count = streams.size(); count > kMostStreams)
        throw Error(
            fmt::format("the connector has {} streams: one connector can have at most {}", count, kMostStreams));
    Json stored = Json::array();
    std::set<std::string> names;
    for (JsonView stream : streams) {
        const auto name = stream.text("name");
        require(is_connector_name(name), "stream name: a-z, 0-9, _ ; starts with a letter; 41 characters at most");
        // insert gives false for a name seen before, so the second of two equal names is refused.
        require(names.insert(name).second, fmt::format("two streams are named '{}'", name));
        Json& entry = stored.emplace_back(StreamChecks(db, name, spec.has("mcp_url"), rules).stored(stream));
        const auto label = "stream " + name;
        // `write` was stored without these fields, since check_write copies only the members it
        // knows. The label carries the full way, because a refusal here is outside the try block
        // of StreamChecks.
        if (stream.has("write")) keep_origin_fields(entry["write"], stream["write"], label + ".write", rules.addresses);
        keep_stream_fields(entry, stream, label, rules.addresses);
    }
    return stored;
}

}  // namespace tavro
