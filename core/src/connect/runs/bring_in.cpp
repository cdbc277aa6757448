#include "runs/bring_in.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/text.h"
#include "catalog/tables.h"
#include "connections/connections.h"
#include "connectors/definition_changes.h"
#include "db/sql.h"
#include "definitions/addresses.h"
#include "defs/views.h"
#include "provider/mcp_calls.h"
#include "remote_mcp/reading_tools.h"
#include "remote_mcp/server_connector.h"
#include "runs/column_types.h"
#include "runs/connector_code.h"
#include "runs/provider_binding.h"
#include "runs/stream_run.h"
#include "runs/tool_stream.h"
#include "store/dependencies.h"
#include "store/registry.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestReason = 300;

[[noreturn]] void leave_to_agent(std::string_view reason) {
    throw Error(fmt::format("{}: ask your agent to write a stream for it", reason));
}

Json reading_tool(ProviderCallContext& context, const std::string& name) {
    const Json tools = connector_mcp_list(context);
    const auto tool =
        std::find_if(tools.begin(), tools.end(), [&](JsonView listed) { return listed.maybe_text("name") == name; });
    if (tool == tools.end()) throw Error("the server has no such tool");
    if (mcp_tool_reads(*tool) == false) throw Error(writing_tool_refusal(name));
    const auto schema = JsonView(*tool)["inputSchema"];
    auto needed = schema.texts("required");
    std::erase_if(needed, [&](const auto& name) { return schema["properties"].json(name).contains("default"); });
    if (!needed.empty())
        leave_to_agent(fmt::format("this tool answers only when it is given: {}", abridged(join(needed, ", "), 200)));
    return *tool;
}

// What brings in one tool, whatever its columns and its key.
struct ToolSource {
    std::string tool;
    std::string code;
    std::vector<std::string> notes;  // for the person, beside what the runs have to tell
};

ToolSource source_of(ProviderCallContext& context, const std::string& name, const std::optional<StreamSpec>& before) {
    const Json tool = reading_tool(context, name);
    auto [code, others] = settle_tool(context, tool, before ? before->code : "");
    ToolSource source{name, std::move(code)};
    if (!others.empty())
        source.notes.push_back(fmt::format(
            "the answer holds other lists too, which were not brought in: {}. Ask your agent to write a stream for "
            "those that you need",
            abridged(join(others, ", "), kLongestReason)));
    return source;
}

// The stream by which the tool was brought in before. Absent for a new one.
std::optional<StreamSpec> stored_stream(db::Connection& db, std::string_view address, std::string_view tool) {
    const auto connector = find_mcp_connector(db, address);
    if (!connector) return std::nullopt;
    const auto* stream = find_stream(connector->spec, names_for_tool(db, connector->name, tool).stream);
    return stream ? std::optional(*stream) : std::nullopt;
}

void read_first_pages(ProviderCallContext& context, const ToolSource& source, ToolFields& fields) {
    auto options = provider_options(context, std::string(kLocalOwner));
    options.call_budget = kTrialCalls;
    options.dry_run = true;
    options.sink = [&](const std::vector<std::string>& records) { fields.add(records); };
    if (const auto outcome = run_connector_code(source.code, std::move(options)); outcome.error)
        throw Error(*outcome.error);
}

Json stream_for(const ToolNames& names, const ToolSource& source, const std::vector<ToolColumn>& columns,
                const std::vector<std::string>& key) try {
    return tool_stream(names, source.code, columns, key);
} catch (const Error& refusal) {
    leave_to_agent(refusal.what());
}

// What people and agents have added to the stored stream stays, such as its schedule. What they wrote for its code goes
// with that.
Json with_settings_of(const StreamSpec& stored, const Json& stream) {
    Json entry = *stored.json;
    entry.erase("types");
    entry.update(stream);
    for (const char* member : {"incremental", "batching", "lane"}) entry.erase(member);
    return entry;
}

// The names are chosen and taken at one moment, since another server on the same host wants the same ones.
StreamSpec store_stream(LiveConnectors& live, Store& store, const McpServerAccess& server, ToolSource& source,
                        const std::vector<ToolColumn>& columns, const std::vector<std::string>& key,
                        const std::stop_token& cancel) {
    const auto lock = live.lock_definitions(store.workspace());
    const auto name = mcp_connector_name(*store_reader(store), server.address);
    Json stream = stream_for(names_for_tool(*store_reader(store), name, source.tool), source, columns, key);
    if (find_mcp_connector(*store_reader(store), server.address)) {
        if (const auto stored = stored_stream(*store_reader(store), server.address, source.tool))
            stream = with_settings_of(*stored, stream);
        const Json answer = connector_stream_set(live, local_owner(store), name, stream, cancel);
        if (const auto paused = JsonView(answer).texts("schedules_paused"); !paused.empty())
            source.notes.push_back(fmt::format(
                "this paused the schedule of {}: after a clean dry run, an administrator enables it again in the "
                "console",
                join(paused, ", ")));
    } else {
        Json spec = mcp_token_members(server.token);
        spec.update({{"mcp_url", server.address}, {"streams", Json::array({stream})}});
        connector_define(live, local_owner(store), name, spec, "Brought in from the window (Connect a company server)",
                         cancel);
    }
    auto stored = read_stream(name, stream);
    with_writer(store, local_owner(store).person.email, [&](db::Connection& db) {
        for (const auto& column : columns)
            if (follows_values(column.type)) note_learned_column(db, stored.target_table, column.name, column.decimals);
    });
    return stored;
}

// The types of a table's columns, which follow from the values that the tool gives now.
class TypesOfTable {
  public:
    explicit TypesOfTable(Store& store) : store_(store) {}

    // Changes the table's columns to the types of these, and these to the types that it keeps. True when the table now
    // takes values for which it had no place.
    bool mend(const StreamSpec& stream, std::vector<ToolColumn>& columns) {
        const auto& table = stream.target_table;
        const auto stored_columns = columns_for_records(*store_reader(store_), stream);
        bool takes_more = false;
        for (auto& column : columns) {
            const auto found = stored_columns.find(column.name);
            if (found == stored_columns.end() || found->second.type == column.type) continue;
            const auto& stored = found->second.type;
            const auto wanted = std::exchange(column.type, stored);
            if (!takes_type_of_values(*store_reader(store_), table, column.name, wanted)) continue;
            // Each has a turn of its own, since a long table takes a while.
            column.type = with_writer(store_, local_owner(store_).person.email, [&](db::Connection& db) {
                return retype_column(db, table, column.name, wanted, column.decimals);
            });
            if (column.type != stored) changed_ = table;
            if (column.type != "text") {
                texts_.erase(column.name);
            } else {
                texts_.insert(column.name);
                takes_more = takes_more || column.type != stored;
            }
        }
        return takes_more;
    }

    // What is built on a changed column has its type too. A persisted view holds copies of the earlier values until it
    // is computed again. Gives notes for the person.
    std::vector<std::string> refresh_views() const {
        std::vector<std::string> notes;
        if (!texts_.empty())
            notes.push_back(
                fmt::format("not all values of {} in the table are numbers, so the column holds texts, and `>` and "
                            "`max` go by their letters",
                            join(std::vector(texts_.begin(), texts_.end()), ", ")));
        if (changed_.empty()) return notes;
        for (const auto& definition : dependents_of(*store_reader(store_), {changed_, active_view(changed_)})) {
            const auto& name = definition.name;
            try {
                if (definition.kind == "matview") refresh_matview(store_, local_owner(store_).person.email, name);
                if (definition.is_view()) record_types(name);
            } catch (const Error& error) {
                notes.push_back(fmt::format("the view '{}' is not computed again: {}", name, error.what()));
            }
        }
        return notes;
    }

  private:
    void record_types(const std::string& view) const {
        with_writer(store_, local_owner(store_).person.email, [&](db::Connection& db) {
            db.run(
                "UPDATE _tavro_columns SET type=p.type FROM pragma_table_info(?1) p "
                "WHERE table_name=?1 AND _tavro_columns.name=p.name AND p.type<>''",
                view);
        });
    }

    Store& store_;
    std::string changed_;  // empty while none was
    // Columns of texts that held numbers before, or would now but for other rows, such as those of deleted records.
    std::set<std::string> texts_;
};

// Rows that an earlier key told apart stand beside those of the same records, which the run brought under the new one.
void delete_rows_of_earlier_key(Store& store, const StreamSpec& stream, std::int64_t run) {
    const auto table = sql::ident(stream.target_table), key = sql::idents(stream.key_columns);
    with_writer(store, local_owner(store).person.email, [&](db::Connection& db) {
        db.run(fmt::format("DELETE FROM {0} WHERE _connection=?1 AND _import_id IS NOT ?2 "
                           "AND ({1}) IN (SELECT {1} FROM {0} WHERE _connection=?1 AND _import_id=?2)",
                           table, key),
               kDefaultConnection, run);
    });
}

// The tool was read for one connection, and the records of others may have texts where it has numbers.
void add_other_connections(Store& store, const std::string& table, ToolFields& fields) {
    auto db = store_reader(store);
    for (auto& row : db->query(fmt::format("SELECT _raw FROM {} WHERE (_connection<?1 OR _connection>?1) AND "
                                           "_deleted_at IS NULL AND _raw IS NOT NULL",
                                           sql::ident(table)),
                               kDefaultConnection))
        fields.add_other(parse_json(row.view(0)).value_or(nullptr));
}

struct Brought {
    Json answer;
    bool was_read = false;    // at least in part
    bool key_failed = false;  // two different records have the same one, or a record has none
};

// `fields`, if given, learns from all that the real run reads.
Brought run_twice(const RunServices& services, Store& store, const StreamSpec& stream, const ToolSource& source,
                  ToolFields* fields, const std::stop_token& cancel) {
    const auto run = [&](bool dry_run) {
        const RunRequest request{.key = {stream.connector, stream.name, kDefaultConnection},
                                 .dry_run = dry_run,
                                 .advance = !dry_run,
                                 .fields = dry_run ? nullptr : fields};
        return run_stream(services, local_owner(store), request, cancel);
    };
    Json answer = {{"connector", stream.connector}, {"table", stream.target_table}};
    if (const auto dry = run(true); dry.status != RunStatus::ok) {
        const auto error = dry.script.error.value_or(join(missing_records(dry), ". "));
        answer.update({{"status", status_word(dry.status)}, {"error", error}, {"step", "dry run"}});
        return {std::move(answer)};
    }
    const auto real = run(false);
    if (real.sealed_table) delete_rows_of_earlier_key(store, stream, real.id);
    answer.update({{"status", status_word(real.status)},
                   {"fetched", real.tally.fetched},
                   {"rows_written", real.tally.rows_written},
                   {"complete", real.is_complete()},
                   {"error", or_null(real.script.error)}});
    answer["columns"] = stream.mapping;
    answer["key"] = join(stream.key_columns, ", ");
    auto notes = missing_records(real);
    if (!real.tally.unmapped.empty()) notes.push_back(unmapped_sentence(real));
    if (stream.mapping.size() >= kMostToolColumns)
        notes.push_back("the table holds no more columns: `_raw` alone has the records' further fields");
    notes.insert(notes.end(), source.notes.begin(), source.notes.end());
    if (!notes.empty()) answer["note"] = join(notes, ". ");
    const bool was_read = real.status == RunStatus::ok || real.status == RunStatus::partial;
    return {std::move(answer), was_read, real.found.same_key > 0 || real.tally.key_missing > 0};
}

}  // namespace

Json mcp_bring_in_tool(const RunServices& services, Store& store, const McpServerAccess& server,
                       const std::string& tool, const std::stop_token& cancel) {
    auto& live = services.providers.connectors;
    const auto turn = live.lock_server(store.workspace(), mcp_server_of(server.address));
    auto context = mcp_server_call_context(services.providers, store, server, cancel);
    const auto before = stored_stream(*store_reader(store), server.address, tool);
    auto source = source_of(*context, tool, before);
    ToolFields first(before ? stream_columns(*store_reader(store), *before) : std::vector<ToolColumn>());
    read_first_pages(*context, source, first);
    // The sample's session ends before the runs open theirs.
    context.reset();

    const bool keeps_key = before && first.are_told_apart_by(before->key_columns);
    auto key = keeps_key ? before->key_columns : first.choose_key();
    auto columns = first.columns();
    TypesOfTable types(store);
    if (before) types.mend(*before, columns);
    const auto stream = store_stream(live, store, server, source, columns, key, cancel);
    save_mcp_token(live, store, server.address, server.token);
    ToolFields all(stream_columns(*store_reader(store), stream));
    auto brought = run_twice(services, store, stream, source, &all, cancel);
    if (!brought.was_read) return std::move(brought.answer);

    // The first pages may lack fields that later ones have, and other values, and two records with the same key.
    if (brought.key_failed) key = all.choose_key();
    if (key.empty()) key = stream.key_columns;
    add_other_connections(store, stream.target_table, all);
    columns = all.columns();
    const bool takes_more = types.mend(stream, columns);
    if (takes_more || key != stream.key_columns || columns.size() != stream.mapping.size()) {
        const auto whole = store_stream(live, store, server, source, columns, key, cancel);
        brought = run_twice(services, store, whole, source, nullptr, cancel);
    }
    if (auto notes = types.refresh_views(); !notes.empty()) {
        if (const auto told = JsonView(brought.answer).text("note"); !told.empty()) notes.insert(notes.begin(), told);
        brought.answer["note"] = join(notes, ". ");
    }
    return std::move(brought.answer);
}

}  // namespace tavro
