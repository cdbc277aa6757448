/*
 * Lets a caller define what of a table is searched by meaning, ask how far its index has come, and
 * search its passages. Each entry point checks the person's right and whether the model is
 * installed. A definition is saved only after its names have passed for form, existence and
 * readability and the model has loaded. A search looks that definition up, embeds the query,
 * scores the table's passages and hands the scores on together with the caller, whose rights
 * decide what is returned. Row counts that would tell of unseen rows come back as null.
 */
#include "meaning/tools.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "catalog/tables.h"
#include "db/sql.h"
#include "embedding/embedder.h"
#include "guard/read.h"
#include "meaning/definitions.h"
#include "meaning/hits.h"
#include "meaning/indexer.h"

namespace tavro {

namespace {

constexpr const char* kOffer =
    "Search by meaning is not installed. A person installs it in the Tavro window (Extensions) or, without it, as "
    "docs/search-by-meaning.md shows (nothing is downloaded before that).";
// Compared with a size in bytes, while kLongestQuery is compared with a count of characters.
constexpr std::size_t kLongestName = 64;
constexpr std::size_t kLongestQuery = 2000;
constexpr std::int64_t kDefaultHits = 8, kMostHits = 50;

std::string runtime_tag() { return fmt::format("onednn: {}", kMeaningModelName); }

bool is_name(std::string_view text) {
    // The text must equal its own leading word, so a name followed by anything else is refused.
    return !text.empty() && text.size() <= kLongestName && sql::leading_word(text) == text;
}

[[noreturn]] void refuse_unknown(std::string_view name) {
    throw Error(fmt::format("unknown table or column '{}'", name));
}

// Fails with the guarded read's own refusal when the caller may not read the columns, or the table at all.
void probe(const Caller& caller, std::string_view table, std::string_view columns = "1") {
    // LIMIT 0 yields no rows, so only the right to read is tested. `columns` enters the statement
    // as it stands and must be finished SQL, while the table name is quoted here.
    sql_guard_read(caller, fmt::format("SELECT {} FROM {} LIMIT 0", columns, sql::ident(table)), Json::array(), 1);
}

void require_readable(const Caller& caller, const MeaningDefinition& definition,
                      const std::vector<std::string>& columns) {
    const Sight& sight = caller.sight();
    std::vector<std::string> qualified;
    for (const auto& column : columns) {
        // The guarded read would tell the name of a column that a policy keeps from the caller.
        if (sight.bound_by_policy() && !sight.sees(definition.table, column)) {
            // Whoever may not read the table at all gets that refusal first. The sentence below is
            // for those who may, and names the table but not the column.
            probe(caller, definition.table);
            throw Error(fmt::format("refused: searching '{}' by meaning needs a column that is not in your read rights",
                                    definition.table));
        }
        qualified.push_back(definition.qualified(column));
    }
    // One read names all the columns together, so a single one that is refused fails the whole
    // check.
    probe(caller, definition.table, join(qualified, ", "));
}

// The text column always comes first, which checked_definition relies on when it inserts the key.
// Columns left empty are dropped, so later checks never meet an empty optional name.
std::vector<std::string> named_columns(const MeaningColumns& columns) {
    std::vector<std::string> names = {columns.text_column};
    for (const auto& name : {columns.speaker_column, columns.time_column})
        if (!name.empty()) names.push_back(name);
    return names;
}

// What a policy keeps from the caller is as unknown as what does not exist.
void require_existing(const Caller& caller, const MeaningColumns& columns) {
    const auto& table = columns.table;
    const Sight& sight = caller.sight();
    if (!catalogued_table(*store_reader(caller.store), table) || (sight.bound_by_policy() && !sight.sees(table)))
        refuse_unknown(table);
    // Comes before the columns are looked up: otherwise a caller without the right to the table
    // could learn from the error which column names exist.
    probe(caller, table);
    const auto existing = sql::table_columns(*store_reader(caller.store), table);
    for (const auto& name : named_columns(columns)) {
        const bool exists = std::ranges::find(existing, name, &sql::Column::name) != existing.end();
        // A missing column and a hidden one give the same message, such as "unknown table or
        // column 'notes.body'".
        if (!exists || (sight.bound_by_policy() && !sight.sees(table, name))) refuse_unknown(table + "." + name);
    }
}

MeaningDefinition checked_definition(const Caller& caller, const MeaningColumns& columns) {
    auto names = named_columns(columns);
    // An empty text column fails here, because named_columns always includes it. The form of the
    // names is settled before any of them reaches the store.
    if (!is_name(columns.table) || !std::ranges::all_of(names, is_name))
        throw Error("`table`, `text_column`, `speaker_column`, `time_column` are names of the table and its columns");
    require_existing(caller, columns);
    const auto key = meaning_row_key_column(*store_reader(caller.store), columns.table);
    if (!key) {
        throw Error(
            fmt::format("'{}' needs a single-column primary key to be searched by meaning (rows are found again by it)",
                        columns.table));
    }

    MeaningDefinition definition{.table = columns.table, .text_column = columns.text_column, .key_column = *key};
    if (!columns.speaker_column.empty()) definition.speaker_column = columns.speaker_column;
    if (!columns.time_column.empty()) definition.time_column = columns.time_column;
    // The key must be readable too, since rows are found again by it. With the names {body,
    // author} and the key id, the list becomes {body, id, author}.
    names.insert(names.begin() + 1, *key);
    require_readable(caller, definition, names);
    return definition;
}

MeaningDefinition searchable_definition(const Caller& caller, const std::string& table) {
    if (!is_name(table)) refuse_unknown(table);
    const auto definition = meaning_definition_get(*store_reader(caller.store), table);
    if (!definition) {
        // A caller who may not read the table is refused here, before the next message could tell
        // whether a definition exists.
        probe(caller, table);
        throw Error(fmt::format("no search by meaning is defined on '{}': call extension_meaning_define first", table));
    }
    // Only the text and the key are demanded for a search; the right to the speaker and time
    // columns is not tested at this point.
    require_readable(caller, *definition, {definition->text_column, definition->key_column});
    return *definition;
}

// How many rows the index still lacks. The count covers all rows, so that a caller who does not see every row is told
// only when there is none left.
Json told_pending(db::Connection& db, const Sight& sight, std::string_view table) {
    const auto pending = meaning_pending_count(db, table);
    // Null means "not told". With 5 rows pending, a caller who sees every row gets 5 and another
    // gets null; with none pending, both get 0.
    return pending == 0 || sight.sees_every_row(std::string(table)) ? Json(pending) : Json();
}

}  // namespace

Json extension_meaning_define(Indexers& indexers, const Caller& caller, const MeaningColumns& columns) {
    require_right(caller.person, "schema");
    if (!meaning_installed(caller.store)) throw Error(kOffer);
    // Runs before the model is loaded, so a request with wrong names or missing rights fails
    // without that cost.
    const auto definition = checked_definition(caller, columns);
    // The agent learns now of a model that does not load, and not from rows that stay pending.
    indexers.model(caller.store);
    with_writer(caller.store, "system",
                [&](db::Connection& db) { save_meaning_definition(db, definition, caller.person.email); });
    // A failed check or model load throws earlier, so neither leaves an "ok" entry.
    record_audit(caller.store, caller.person.email, "extension_meaning_define", "ok", definition.table);

    return {{"table", columns.table},
            {"text_column", columns.text_column},
            {"speaker_column", or_null(definition.speaker_column)},
            {"time_column", or_null(definition.time_column)},
            {"indexing", "in the background: extension_meaning_status shows what is pending"}};
}

Json extension_meaning_status(const Caller& caller) {
    require_right(caller.person, "read");
    if (!meaning_installed(caller.store))
        return {{"installed", false}, {"runtime", runtime_tag()}, {"offer", kOffer}, {"definitions", Json::array()}};

    const Sight& sight = caller.sight();
    auto db = store_reader(caller.store);
    // Keeps the definitions, the counts and the cap in one state of the database, even while the
    // indexer writes.
    const db::Transaction one_snapshot(*db);
    Json definitions = Json::array();
    std::int64_t all_passages = 0, all_pending = 0;
    bool all_told = true;
    for (const auto& definition : meaning_definitions(*db)) {
        // A table whose text column is hidden is left out entirely, and adds nothing to the totals
        // either.
        if (!sight.sees(definition.table, definition.text_column)) continue;
        const Json pending = told_pending(*db, sight, definition.table);
        Json passages;
        if (sight.sees_every_row(definition.table)) {
            const auto count = db->count("SELECT count(*) FROM _tavro_passages WHERE tbl=?", definition.table);
            // The total covers only tables whose own count is told; the others show null and are
            // not added.
            all_passages += count;
            passages = count;
        }
        definitions.push_back({{"table", definition.table},
                               {"text_column", definition.text_column},
                               {"passages", passages},
                               {"pending", pending}});
        // Once one table's count is withheld, this stays false and the total becomes null. It also
        // guards the next line, where a null could not be read as a number.
        all_told = all_told && !pending.is_null();
        if (all_told) all_pending += pending.get<std::int64_t>();
    }
    return {{"installed", true},
            {"runtime", runtime_tag()},
            {"definitions", std::move(definitions)},
            {"passages", all_passages},
            {"pending", all_told ? Json(all_pending) : Json()},
            {"cap", kMeaningPassageCap},
            {"capped", meaning_is_capped(*db)}};
}

Json extension_meaning_passage_search(Indexers& indexers, const Caller& caller, const PassageQuery& query) {
    require_right(caller.person, "read");
    // A mode left out counts as "meaning".
    if (query.mode && *query.mode != "meaning")
        throw Error("only mode 'meaning' exists: keyword and hybrid search are not available");
    const std::string_view text = trim(query.text);
    if (text.empty() || char_count(text) > kLongestQuery) throw Error("`text`: what to look for, 1 to 2000 characters");
    // Answers with the offer instead of failing, unlike extension_meaning_define. The query's own
    // checks come first, so a bad one fails even without the model.
    if (!meaning_installed(caller.store)) return {{"installed", false}, {"offer", kOffer}, {"passages", Json::array()}};

    const auto definition = searchable_definition(caller, query.table);
    // Out-of-range values are moved to the nearest limit, not refused: 0 gives 1, 200 gives 50,
    // and none gives 8. The result reports the value used.
    const auto k = std::clamp<std::int64_t>(query.k.value_or(kDefaultHits), 1, kMostHits);
    // Counted before the search, so that 0 promises that the search has seen every row for which there is room.
    const auto pending = told_pending(*store_reader(caller.store), caller.sight(), query.table);

    const auto vector = indexers.model(caller.store)->embed_batch({&text, 1}).front();
    // The scores cover the table's passages whatever the caller may read, so they must pass
    // through best_readable_passages before anything is returned.
    auto scores = indexers.of(caller.store)->vectors().scores(caller.store, query.table, vector);
    return {{"installed", true},
            {"passages", best_readable_passages(caller, definition, std::move(scores), k)},
            {"k", k},
            {"pending", pending}};
}

}  // namespace tavro
