#include "transfer/import.h"

#include <fmt/format.h>
#include <openssl/evp.h>

#include <algorithm>
#include <fstream>
#include <memory>
#include <optional>
#include <vector>

#include "base/crypto.h"
#include "base/json_view.h"
#include "base/text.h"
#include "catalog/history.h"
#include "db/connection.h"
#include "db/limits.h"
#include "db/sql.h"
#include "defs/checks.h"
#include "defs/drops.h"
#include "imports/recipes.h"
#include "meaning/definitions.h"
#include "store/attached_file.h"
#include "store/backups.h"
#include "store/catalogue_tables.h"
#include "store/dependencies.h"
#include "store/people.h"
#include "store/schema.h"
#include "transfer/contents.h"
#include "transfer/copying.h"
#include "transfer/left_behind.h"

namespace tavro {

namespace {

// The file's definitions are SQL from outside. This time is ample for the largest file that the route takes.
constexpr std::chrono::seconds kImportTime{900};

constexpr const char* kNote =
    "connector secrets are not transferred: the administrator sets them again; connectors need a new dry run";

// The workspace's own spellings of a name, in its catalogue and among its real tables and views.
Names own_objects(db::Connection& db, const std::string& name) {
    return db.texts(
        "SELECT name FROM main._tavro_tables WHERE name=?1 COLLATE NOCASE UNION "
        "SELECT name FROM main.sqlite_master WHERE type IN ('table','view') AND name=?1 COLLATE NOCASE",
        name);
}

void refuse_clashes(db::Connection& db, Names names) {
    std::erase_if(names, [&](const auto& name) { return own_objects(db, name).empty(); });
    if (names.empty()) return;
    throw Error(fmt::format("these tables already exist in the target space: {}. Pass overwrite=1 to replace them.",
                            join(names, ", ")));
}

// A table's search by meaning, which outlives the table's replacement.
struct Search {
    MeaningDefinition definition;
    std::string created_by;
};

std::vector<Search> searches_on(db::Connection& db, const Names& tables) {
    std::vector<Search> searches;
    for (const auto& table : tables) {
        auto definition = meaning_definition_get(db, table);
        if (!definition) continue;
        const auto author = db.find<std::string>("SELECT created_by FROM main._tavro_meaning WHERE tbl=?", table);
        searches.push_back({std::move(*definition), author.value_or("")});
    }
    return searches;
}

// A table that lacks one of the columns, or a key of one column, is not searched any more.
void resume_search(db::Connection& db, Search search) {
    auto& definition = search.definition;
    const auto key = meaning_row_key_column(db, definition.table);
    const auto columns = db.texts("SELECT name FROM pragma_table_info(?)", definition.table);
    const auto fits = [&](const std::optional<std::string>& column) { return !column || contains(columns, *column); };
    if (!key || !fits(definition.text_column) || !fits(definition.speaker_column) || !fits(definition.time_column))
        return;
    definition.key_column = *key;
    save_meaning_definition(db, definition, search.created_by);
}

// A name that the workspace lacks is found in the attached file, so a `DROP .. IF EXISTS` here has to say `main.`.
// (Import.ReplacesObjectsOfAnyKindTogetherWithTheirCatalogueRows)
void free_name(Store& store, db::Connection& db, const std::string& name, const ConnectorImportSteps& steps) {
    steps.forget_earlier_table(db, name);
    for (const auto& own : own_objects(db, name)) {
        if (own != name) steps.forget_earlier_table(db, own);
        sql::table_exists(db, own) ? drop_table(db, own) : drop_view(store, db, own);
    }
}

// The file's checks and questions replace those of their names, and bring their own dependencies.
void forget_replaced_definitions(db::Connection& db) {
    for (const auto& [kind, table] : {std::pair{"check", "_tavro_checks"}, {"question", "_tavro_questions"}}) {
        if (!file_has_table(db, table)) continue;
        for (const auto& name : db.texts(fmt::format("SELECT name FROM src.{}", table))) {
            forget_dependencies(db, {kind, name});
            if (kind == std::string_view("check")) outdate_check_results(db, name);
        }
    }
}

// The file's recipes replace those of their names, and nothing would load the tables of these any more.
void release_tables_of_replaced_recipes(db::Connection& db) {
    if (!file_has_table(db, "_tavro_import_recipes")) return;
    const Person administrator{.rights = {kRights.begin(), kRights.end()}};
    for (auto& row : db.query("SELECT name, spec FROM src._tavro_import_recipes")) {
        const Json settings = parse_json(row.view(1)).value_or(nullptr);
        release_former_table(db, Sight::without_policy(administrator), row.view(0), JsonView(settings).text("table"));
    }
}

std::vector<ImportedConnector> file_connectors(db::Connection& db) {
    std::vector<ImportedConnector> connectors;
    if (!file_has_table(db, "_tavro_connectors")) return connectors;
    for (auto& row : db.query("SELECT name, version, spec, description FROM src._tavro_connectors ORDER BY name"))
        connectors.push_back({row.text(0), std::min(row.integer(1), kLargestImportedNumber), row.text(2), row.text(3)});
    return connectors;
}

void copy_catalogue(db::Connection& db, const ConnectorImportSteps& steps) {
    forget_replaced_definitions(db);
    release_tables_of_replaced_recipes(db);
    for (const auto& table : catalogue_tables()) {
        transfer_copy_table(db, table);
        if (table.name == "_tavro_connectors")
            for (const auto& connector : file_connectors(db)) steps.store_connector(db, connector);
    }
    // The changes of their tables have other numbers here (store/versions.h).
    db.run("UPDATE main._tavro_matviews SET versions=NULL WHERE name IN (SELECT name FROM src._tavro_tables)");
    copy_metrics(db);
    free_tables_without_recipe(db);
    if (!db.count("SELECT count(*) FROM pragma_table_info('_tavro_tables','src') WHERE name='no_value'"))
        keep_texts_for_no_value(db, "src");
    skip_imported_run_ids(db);
    // One side may have a table that the other has purged.
    db.run("DELETE FROM main._tavro_purged WHERE table_name IN (SELECT name FROM main._tavro_tables)");
}

// The copied changes have other numbers here. Where the file's history also speaks of an earlier table of that name,
// nothing tells any more which of them are of that one, so they all count as such (policy/earlier_tables.h). Where the
// workspace has no others, as after an import of the same table, none of them is of a table that was here before.
void mark_beginning(db::Connection& db, const std::string& table) {
    const bool knows =
        db.count("SELECT count(*) FROM pragma_table_info('_tavro_tables','src') WHERE name='change_before'");
    db.run(fmt::format("UPDATE main._tavro_tables SET change_before=CASE "
                       "WHEN EXISTS (SELECT 1 FROM src._tavro_tables t JOIN src._tavro_history h "
                       "ON h.table_name=t.name AND {} WHERE t.name=?1) THEN (SELECT max(id) FROM main._tavro_history) "
                       "WHEN (SELECT count(*) FROM main._tavro_history WHERE table_name=?1)="
                       "(SELECT count(*) FROM src._tavro_history WHERE table_name=?1) THEN 0 "
                       "ELSE change_before END WHERE name=?1",
                       knows ? "h.id<=t.change_before" : "h.at<t.created_at"),
           table);
}

// Gives the counts of the answer.
Json copy_objects(db::Connection& db, const TransferContents& contents) {
    std::int64_t rows = 0, views = 0, persisted = 0;
    for (const auto& table : contents.tables) rows += copy_table(db, table);
    for (const auto& view : contents.views) {
        if (const auto storage = stored_table_name(view); file_has_table(db, storage)) {
            copy_table(db, storage);
            ++persisted;
        }
        if (copy_view(db, view)) ++views;
    }
    return {{"tables", contents.tables.size()}, {"views", views}, {"rows", rows}, {"persisted_views", persisted}};
}

Json import_attached(Store& store, db::Connection& db, const TransferContents& contents,
                     const ConnectorImportSteps& steps) {
    const auto searches = searches_on(db, contents.tables);
    for (const auto& name : contents.all) free_name(store, db, name, steps);
    Json answer = copy_objects(db, contents);
    copy_catalogue(db, steps);
    if (file_has_table(db, "_tavro_history"))
        for (const auto& table : contents.tables) mark_beginning(db, table);
    // The triggers come last, so that the copied rows write no history.
    for (const auto& table : contents.tables) create_history_triggers(db, table);
    keep_row_numbers(db);
    for (const auto& search : searches) resume_search(db, search);
    for (const auto& table : contents.tables) steps.settle_table(db, table);
    answer["note"] = kNote;
    return answer;
}

// SQLCipher's form of a page: encrypted content, the 16 bytes with which its encryption began, and a check of 64 bytes.
// The first page begins with a salt in place of the 16 bytes by which plain SQLite files are known.
constexpr std::size_t kPage = 4096, kVector = 16, kCheck = 64, kSalt = 16;
constexpr std::size_t kContent = kPage - kVector - kCheck;

std::string decrypt(std::string_view key, std::string_view vector, std::string_view text) {
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(EVP_CIPHER_CTX_new(),
                                                                                 EVP_CIPHER_CTX_free);
    const auto bytes = [](std::string_view view) { return reinterpret_cast<const unsigned char*>(view.data()); };
    std::string plain(text.size() + kVector, '\0');
    int size = 0;
    if (!cipher || EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_cbc(), nullptr, bytes(key), bytes(vector)) != 1 ||
        EVP_CIPHER_CTX_set_padding(cipher.get(), 0) != 1 ||
        EVP_DecryptUpdate(cipher.get(), reinterpret_cast<unsigned char*>(plain.data()), &size, bytes(text),
                          static_cast<int>(text.size())) != 1)
        throw Error("the file cannot be decrypted");
    plain.resize(static_cast<std::size_t>(size));
    return plain;
}

// The size of its pages, the bytes that each leaves to SQLCipher, and three numbers that every SQLite file has.
bool is_file_header(std::string_view rest) {
    return rest.starts_with(std::string_view("\x10\0", 2)) && rest.substr(4, 4) == "\x50\x40\x20\x20";
}

// Whether the key does not decrypt the file's first page. It tells a wrong key from a damaged file, for which
// SQLCipher has one error. Only a file that SQLCipher has refused is asked, so that nobody can try keys at a lower
// price.
bool key_is_wrong(const TransferFile& file) {
    std::ifstream source(file.path, std::ios::binary);
    std::string page(kPage, '\0');
    // What is shorter than a page tells nothing of its key.
    if (!source.read(page.data(), kPage)) return false;
    const std::string_view whole = page;
    return !is_file_header(
        decrypt(unhex(file.key).value(), whole.substr(kContent, kVector), whole.substr(kSalt, kContent - kSalt)));
}

AttachedFile attach_source(db::Connection& db, const TransferFile& file) try {
    return db::within_limits(db, kImportTime, [&] { return AttachedFile(db, "src", file.path, file.key); });
} catch (const db::Error& error) {
    if (error.primary_code() != SQLITE_NOTADB && error.primary_code() != SQLITE_CORRUPT)
        throw Error("import: " + error.message());
    throw Error(key_is_wrong(file) ? "the transfer key does not open this file" : kDamagedTransfer);
}

// A statement keeps a copy of each page that it overwrites, so the drop of a table would hold all of it in memory. A
// transaction that begins while temporary files are on keeps those copies in a file, encrypted. SQLite's other
// temporary files are not encrypted, so they are switched off again at once.
db::Transaction begin_large_transaction(db::Connection& db) {
    struct TemporaryFilesOff {
        db::Connection& db;
        ~TemporaryFilesOff() { sqlite3_exec(db.handle(), "PRAGMA temp_store=DEFAULT", nullptr, nullptr, nullptr); }
    } afterwards{db};
    return db::Transaction(db, "PRAGMA temp_store=FILE; BEGIN IMMEDIATE");
}

// SQLite's own texts would blame the workspace. Damage may also show as rows that break the rules of their own table.
template <typename Body>
auto reading_file(db::Connection& db, Body&& body) try {
    return db::within_limits(db, kImportTime, body);
} catch (const db::Error& error) {
    const auto code = error.primary_code();
    if (code == SQLITE_CORRUPT || code == SQLITE_CONSTRAINT || code == SQLITE_MISMATCH) throw Error(kDamagedTransfer);
    throw;
}

}  // namespace

Json import_transfer_file(Store& store, const TransferFile& file, bool overwrite, const ConnectorImportSteps& steps) {
    BackupCopy backup(store);
    WriterLock writer(store, "system");
    auto& db = writer.db();
    const auto source = attach_source(db, file);
    const auto contents = reading_file(db, [&] { return checked_transfer_contents(db); });
    if (!overwrite) refuse_clashes(db, contents.all);
    const auto kept = reading_file(db, [&] { return tables_kept_from_somebody(db, script_masks(store), contents); });
    // Nothing ever deletes this kind of backup, so each mistyped key would otherwise cost the disk a whole copy.
    backup.begin();
    backup.finish("before-import");

    auto transaction = begin_large_transaction(db);
    Json answer = reading_file(db, [&] {
        Json imported = import_attached(store, db, contents, steps);
        // SQLite also fails here for a page of the file that an earlier statement could not read.
        transaction.commit();
        return imported;
    });
    answer["left_behind"] = kept;
    return answer;
}

}  // namespace tavro
