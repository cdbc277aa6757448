/*
 * Tests what importing a transfer file does to a workspace that already has contents of its own. A
 * test fills the source and target spaces and calls `move`, which exports the source to a shared
 * path and imports that file into the target. It then reads the target's catalogue tables to see
 * what was taken over, replaced or kept out. Both spaces live as long as the test, so a second
 * `move` meets what the first one left. Tests that damage or edit the file write it themselves and
 * call the import directly, because `move` would put a fresh export in its place.
 */
#include "connectors/imported.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "base/text.h"
#include "catalog/tables.h"
#include "connectors/versions.h"
#include "defs/checks.h"
#include "defs/views.h"
#include "hub/browser_hub.h"
#include "imports/recipes.h"
#include "meaning/definitions.h"
#include "store/backups.h"
#include "support/connector_spec.h"
#include "transfer/import.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::StartsWith;
using Names = std::vector<std::string>;

// The caller names the single text column. Tests rely on this to tell whose definition of a table
// survived, for example `old` from the target against `fresh` from the source.
void define_table(Store& store, const std::string& name, const std::string& text_column) {
    table_define({store, full_person()}, {name, {{text_column, "text", ""}}, {}, ""});
}

// A persisted view also has a row in `_tavro_matviews` and a stored table named `_tavro_mv_` plus
// its name, and both must follow when the view is replaced.
void define_view(Store& store, const std::string& name, const std::string& sql, bool persisted = false) {
    view_define({store, full_person()}, {name, sql, "", persisted, {}});
}

// Saving a name again adds a version instead of overwriting the last one. Two calls therefore
// bring a connector to version 2.
void store_connector(Store& store, const std::string& name, const Json& spec) {
    const auto author = full_person();
    with_writer(store, "test", [&](db::Connection& db) {
        save_connector_version(db, Sight::without_policy(author), name, {name, spec}, "", "", {});
    });
}

// Members are initialised in the order of their declaration. `source` has to stand before `file`,
// whose path lies in its folder, and `hub` before `live`, which is built from it.
struct Import : testing::Test {
    Space source, target;
    BrowserHub hub{{}};
    LiveConnectors live{hub};
    // The apostrophe in the name makes each import cope with a path that needs quoting in SQL. The
    // key is 64 hex digits, the length of a raw 32-byte key.
    const TransferFile file{source.folder.path() / "it's.export", std::string(64, 'e')};

    // Exports anew on each call, so changes made to the source since the last call are in the
    // file. The bytes are compared before and after to show that the import leaves the file as it
    // was; when the import throws, that comparison is not reached.
    Json move(bool overwrite = true) {
        write_transfer_file(source, file);
        const auto bytes = read_file(file.path);
        auto answer = import_transfer_with_connectors(live, target, file, overwrite);
        EXPECT_TRUE(read_file(file.path) == bytes) << "the import wrote to the file";
        return answer;
    }
    // Gives the message of the refusal, or an empty text when the import went through.
    std::string refusal(bool overwrite = true) {
        return error_of([&] { move(overwrite); });
    }
};

// `left_behind` lists what was kept from cy@x in the source, with the people who can read it in
// the target. ana@x has no denials and so reads all four objects, while dora@x was not given
// `read` and appears nowhere.
TEST_F(Import, TellsWhoReadsHereWhatWasKeptFromSomebodyThere) {
    for (const auto* table : {"customers", "invoices", "notes", "open", "rates", "shared"})
        define_table(source, table, "body");
    define_view(source, "totals", "SELECT body FROM open");
    // The denial says `Notes.body` but the table is `notes`, so names have to match whatever their
    // case. `gone` is no object of the source and must not turn up in the answer.
    person_set(source, "cy@x", {}, Names{"Notes.body", "totals", "gone"});
    const std::string whole = R"({"columns":{"id":"allow","body":"allow"}})";
    source.join_team("Sales", "cy@x");
    // The row filter of `invoices` is not valid SQL, so the table counts as withheld although both
    // of its columns are allowed. `customers` is withheld because no policy of cy@x's teams
    // mentions it. The policy names the team `sales`, which was joined as `Sales`.
    source.policy("seen", "team", "sales",
                  R"({"tables":{"gone":)" + whole + R"(,"open":)" + whole + R"(,"notes":)" + whole + R"(,"rates":)" +
                      whole + R"(,"invoices":{"columns":{"id":"allow","body":"allow"},"rows":"no SQL ("}}})");
    // Whoever is in several teams sees what any of them may.
    source.join_team("Rest", "cy@x");
    source.policy("rest", "team", "Rest", R"({"tables":{"shared":)" + whole + "}}");
    // Nobody joins the team `empty`, so a policy that allows no table at all must have no effect
    // on the answer.
    source.policy("of_nobody", "team", "empty", R"({"tables":{}})");

    const Names reader{"read"};
    person_set(target, "ana@x", reader, {});
    // One denial covers a whole table and the other a single column. That is why bo@x is absent
    // from the readers of `invoices` but stands under `in_part` for `customers`.
    person_set(target, "bo@x", reader, Names{"invoices", "customers.body"});
    person_set(target, "cy@x", reader, {});
    person_set(target, "dora@x", {}, {});
    target.join_team("sales", "cy@x");
    // In the target this policy limits cy@x to `notes` and `open`. cy@x is therefore a reader of
    // `notes`, which was partly denied in the source, but not of `invoices` or `customers`.
    target.policy("seen", "team", "sales", R"({"tables":{"notes":)" + whole + R"(,"open":)" + whole + "}}");
    // `open`, `rates` and `shared` are not listed, because cy@x could read them whole in the
    // source.
    EXPECT_EQ(json_text(move()["left_behind"]),
              R"([{"tables":["invoices"],"readers":["ana@x"],"in_part":[]},)"
              R"({"tables":["customers"],"readers":["ana@x"],"in_part":["bo@x"]},)"
              R"({"tables":["totals"],"readers":["ana@x","bo@x"],"in_part":["cy@x"]},)"
              R"({"tables":["notes"],"readers":["ana@x","bo@x","cy@x"],"in_part":[]}])");

    // An unreadable policy grants nothing, wherever it comes from.
    source.execute("UPDATE _tavro_policy_versions SET spec='{' WHERE name='seen'");
    // `rates` was not in the first answer. With its policy unreadable, nothing allows it to cy@x
    // in the source any more, so it now counts as kept from them.
    EXPECT_THAT(json_text(move()["left_behind"]), HasSubstr("rates"));
}

// The names change their kind on the way: `a` goes from table to view and `b` from persisted view
// to table. Rows that describe the earlier kind must go, or the catalogue would mix two objects
// under one name.
TEST_F(Import, ReplacesObjectsOfAnyKindTogetherWithTheirCatalogueRows) {
    define_table(target, "a", "old");
    define_table(target, "other", "old");
    define_view(target, "b", "SELECT old FROM other", true);
    check_define({target, full_person()}, {"rule", "other", "SELECT 1 FROM other", "error", ""});
    // Leaves a result of the target's own `rule`, which the imported check of that name must mark
    // as outdated.
    check_run({target, full_person()}, {});
    // `C` is made by plain SQL, not through the catalogue, and SQLite takes it for the same name
    // as the source's `c`. The refusal still has to list it as existing.
    target.execute(R"(CREATE TABLE "C"(old); INSERT INTO _tavro_purged(table_name) VALUES('c'))");
    define_table(source, "b", "fresh");
    define_table(source, "c", "fresh");
    define_view(source, "a", "SELECT fresh FROM b", true);
    check_define({source, full_person()}, {"rule", "b", "SELECT 1 FROM b", "error", ""});
    // This row speaks of `other`, which the source does not have but the target does. It must not
    // be carried over to the target's table.
    source.execute("INSERT INTO _tavro_purged(table_name) VALUES('other')");

    EXPECT_EQ(refusal(false),
              "these tables already exist in the target space: a, b, c. Pass overwrite=1 to replace them.");
    EXPECT_EQ(move()["persisted_views"], 1);
    // `other` is not in the file and keeps its column, while no `old` is left under the replaced
    // names.
    EXPECT_EQ(target.rows("SELECT table_name||'.'||name FROM _tavro_columns ORDER BY 1"),
              "a.fresh b.fresh c.fresh other.old");
    // The target's earlier dependencies, `b` on `other` and `rule` on `other`, are gone together
    // with the definitions they came from.
    EXPECT_EQ(target.rows("SELECT object||'<'||depends_on FROM _tavro_deps ORDER BY 1"), "a<b rule<b");
    EXPECT_EQ(target.rows("SELECT outdated FROM _tavro_check_results"), "1");
    // The single `a` comes from `_tavro_matviews`. Nothing comes from `_tavro_purged`, so the
    // target's row for `c` was removed and the source's row for `other` was not taken, and the
    // stored table of the former view `b` was dropped.
    EXPECT_EQ(target.rows("SELECT name FROM _tavro_matviews UNION ALL SELECT table_name FROM _tavro_purged "
                          "UNION ALL SELECT name FROM sqlite_master WHERE name GLOB '_tavro_mv_*'"),
              "a _tavro_mv_a");
}

TEST_F(Import, AppendsHistoryOnceAndKeepsKeysButNoForeignTrigger) {
    define_table(target, "own", "note");
    target.execute("INSERT INTO own(note) VALUES('mine')");
    define_table(source, "notes", "note");
    // Each statement leaves something for a later check: a used and deleted key 2, a unique index,
    // a trigger that would empty the list of people, two identical metric points and a row in
    // `_tavro_metrics`.
    source.execute(
        "INSERT INTO notes(note) VALUES('a'),('b'); DELETE FROM notes WHERE note='b';"
        "CREATE UNIQUE INDEX notes_mkey ON notes(note);"
        "CREATE TRIGGER greedy AFTER INSERT ON notes BEGIN DELETE FROM _tavro_people; END;"
        "INSERT INTO _tavro_metric_points(metric,policies) VALUES('m','p@1'),('m','p@1');"
        "INSERT INTO _tavro_metrics(name,sql) VALUES('earlier','SELECT 1')");
    person_set(target, "bo@x", {}, {});
    person_set(source, "ana@x", {}, {});
    move();
    // The second import must recognise the history and metric points it already brought; otherwise
    // they would be there twice.
    move();
    // Zero is SQLite's default and leaves the choice to how the library was built. The imports
    // must not leave another setting behind on the writer connection.
    EXPECT_EQ(WriterLock(target, "test").db().count("PRAGMA temp_store"), 0)
        << "sorts would reach the disk unencrypted";

    // Key 2 belonged to the deleted row, so the new row has to get 3. Using 2 again would join its
    // history to that of a different row.
    target.execute("INSERT INTO notes(note) VALUES('c')");
    EXPECT_EQ(target.rows("SELECT table_name||row_key||op FROM _tavro_history ORDER BY id"),
              "own[1]insert notes[1]insert notes[2]insert notes[2]delete notes[3]insert");
    EXPECT_THAT(error_of([&] { target.execute("INSERT INTO notes(note) VALUES('a')"); }), HasSubstr("UNIQUE"));
    // Both identical points arrive and the second import adds none, so duplicates within the file
    // are kept while repeats between imports are not.
    EXPECT_EQ(target.rows("SELECT policies FROM _tavro_metric_points"), "p@1 p@1");
    EXPECT_EQ(target.rows("SELECT name FROM _tavro_questions"), "earlier");
    // bo@x is still there after rows were inserted into `notes`, so the trigger did not come
    // along, and ana@x was not taken over from the source.
    EXPECT_EQ(target.rows("SELECT email FROM _tavro_people"), "bo@x");
}

TEST_F(Import, WhatARepeatedImportFindsIsOfAnEarlierTableOnlyWhereTheFileLacksIt) {
    define_table(source, "notes", "note");
    source.execute("INSERT INTO notes(note) VALUES('a')");
    // `change_before` holds an id of the history: entries up to it belong to a table that has
    // since been replaced. Null reads as 0, which means that nothing was replaced.
    const auto changes_of_earlier_tables = [&] {
        return target.rows(
            "SELECT count(*) FROM _tavro_history JOIN _tavro_tables ON name=table_name "
            "WHERE id<=coalesce(change_before, 0)");
    };
    move();
    move();
    EXPECT_EQ(changes_of_earlier_tables(), "0");
    // The file knows nothing of this insert, so the next import really replaces a table with
    // changes of its own. The mark then covers the inserts of both `a` and `mine`, which makes 2.
    target.execute("INSERT INTO notes(note) VALUES('mine')");
    move();
    EXPECT_EQ(changes_of_earlier_tables(), "2");
}

TEST_F(Import, AFileThatWasTamperedWithChangesNothing) {
    define_table(target, "a", "own");
    // Holds the definition of each object in the target, so a table, index or trigger that one of
    // the cases added or dropped shows up in the comparison.
    const auto schema = target.rows("SELECT sql FROM sqlite_master");
    // Adds the catalogue row alone. A case that also needs the object itself creates it in a
    // statement of its own.
    const auto entry = [](const std::string& name, const std::string& kind) {
        return "INSERT INTO _tavro_tables(name,kind) VALUES('" + name + "','" + kind + "');";
    };
    // Each pair holds SQL to run inside the finished file and the exact refusal. Names under
    // reserved prefixes are refused whatever their case, as is a connector name that would work as
    // a path. Setting `writable_schema` lets a statement edit `sqlite_master` directly, so a
    // definition can hold text that CREATE would not have accepted.
    const std::pair<std::string, std::string> cases[] = {
        {entry("_TAVRO_people", "table"), "import: '_TAVRO_people' cannot be imported"},
        {entry("_mh_a_i", "view"), "import: '_mh_a_i' cannot be imported"},
        {entry("sqlite_sequence", "table"), "import: 'sqlite_sequence' cannot be imported"},
        {entry("json_each", "view"), "import: 'json_each' cannot be imported"},
        {entry("gone", "table"), "table 'gone' has no definition in the export"},
        {"INSERT INTO _tavro_connectors(name) VALUES('../x')", "import: '../x' cannot be imported"},
        {"PRAGMA writable_schema=ON; UPDATE sqlite_master SET sql=sql||'; DROP TABLE _tavro_people' WHERE name='a'",
         "database: Multiple statements provided"},
        {"PRAGMA writable_schema=ON; UPDATE sqlite_master SET sql=rtrim(sql,')')||', CHECK(given<>1))' WHERE name='a'",
         "import: the file is damaged: export the space again"},
        // SQLite skips the second definition of a name when it loads the file, and so never judges it.
        {entry("loot", "table") +
             "CREATE TABLE LOOT(vals); PRAGMA writable_schema=ON; INSERT INTO sqlite_master VALUES('table','loot',"
             "'loot',2,'CREATE TABLE IF NOT EXISTS loot AS SELECT vals FROM _tavro_connector_secrets')",
         "import: 'loot' cannot be imported"},
        {entry("anchor", "table") + "CREATE TABLE anchor(email REFERENCES _tavro_people)",
         "import: 'anchor' cannot be imported"},
        {entry("copier", "table") + "CREATE TABLE copier(id, copy DEFAULT (SQLCIPHER_EXPORT('temp')))",
         "import: 'copier' cannot be imported"},
        {"CREATE INDEX _tavro_mv_later ON a(given)", "import: '_tavro_mv_later' cannot be imported"},
    };
    for (const auto& [tampering, error] : cases) {
        // A new source for each case keeps the edits from adding up, while the target is shared
        // and must come through all cases unchanged.
        Space forged;
        define_table(forged, "a", "given");
        // The value 1 breaks the `CHECK(given<>1)` that one case puts into the definition, so
        // copying this row fails there.
        forged.execute("INSERT INTO a(given) VALUES(1)");
        write_transfer_file(forged, file);
        // The key has to be set before the other statements, because the pages cannot be read
        // without it.
        db::Connection::writer(file.path).batch("PRAGMA key=\"x'" + file.key + "'\";" + tampering);
        EXPECT_EQ(error_of([&] { import_transfer_with_connectors(live, target, file, true); }), error);
        EXPECT_EQ(target.rows("SELECT sql FROM sqlite_master"), schema) << error;
    }
}

TEST_F(Import, ATableComesWithItsRecipe) {
    define_table(source, "costs", "note");
    define_table(target, "bills", "note");
    // Both spaces have a recipe `bank`, for different tables. The imported one wins, so `bills`
    // loses its owner and becomes an ordinary table.
    import_recipe_save({target, full_person()}, "bank", {{"table", "bills"}});
    import_recipe_save({source, full_person()}, "bank", {{"table", "costs"}});
    // An earlier release had brought this one without its recipe.
    define_table(source, "fuel", "note");
    // No recipe `station` was ever saved. The import must therefore release `fuel`, clearing its
    // owner and seal, because nothing could fill the table any more.
    source.execute("UPDATE _tavro_tables SET owner='import:station', sealed_at='2026' WHERE name='fuel'");
    // It asked nobody which texts stand for no value.
    source.execute("ALTER TABLE _tavro_tables DROP COLUMN no_value");
    move();
    // The file has no column `no_value`, yet `costs` gets a list that starts with NA because its
    // recipe came along. The two tables without a recipe keep null.
    EXPECT_EQ(target.rows("SELECT name, owner, sealed_at IS NULL, no_value->>0 FROM _tavro_tables ORDER BY name"),
              "bills,null,1,null costs,import:bank,0,NA fuel,null,1,null");
    EXPECT_EQ(import_recipe_get({target, full_person()}, "bank")["spec"]["table"], "costs");
}

TEST_F(Import, AForgedVersionLeavesOthersToFollow) {
    store_connector(source, "shop", connector_spec("https://a.example"));
    // The number is the largest 64-bit signed integer, so counting one up from it would overflow.
    source.execute(R"(UPDATE _tavro_connectors SET version=9223372036854775807;
        INSERT INTO _tavro_connector_versions(name,version,spec) VALUES('shop',9223372036854775807,'{}');
        INSERT INTO _tavro_questions(name,base,version) VALUES('sales','t',9223372036854775807))");
    move();
    store_connector(target, "shop", connector_spec("https://b.example"));
    // The import lowers the version to 1000000000000, and the connector saved afterwards gets the
    // number above it and becomes the current one.
    EXPECT_EQ(target.rows("SELECT version, spec LIKE '%b.example%' FROM _tavro_connectors"), "1000000000001,1");
    EXPECT_EQ(target.rows("SELECT version FROM _tavro_questions"), "1000000000000");
}

TEST_F(Import, TheFileDescribesOnlyItsOwnObjects) {
    define_view(target, "own", "SELECT old FROM _tavro_history", true);
    // The source has rows about `own` but no object of that name, so they must not reach the
    // target's view.
    source.execute(R"(INSERT INTO _tavro_matviews(name,sql) VALUES('own','SELECT 1');
        INSERT INTO _tavro_columns(table_name,name,description) VALUES('own','old','forged');
        INSERT INTO _tavro_deps VALUES('own','matview','_tavro_history',0))");
    // Reads one value from each table that got such a row, so a takeover in any of the three
    // changes the result.
    const std::string description =
        "SELECT sql FROM _tavro_matviews UNION ALL SELECT description FROM _tavro_columns "
        "UNION ALL SELECT optional FROM _tavro_deps";
    const auto before = target.rows(description);
    // Passing false also shows that rows without an object do not count as an existing name, since
    // the import is not refused.
    move(false);
    EXPECT_EQ(target.rows(description), before);
}

TEST_F(Import, ADamagedPageEndsItAndLeavesTheWorkspaceWritable) {
    define_table(target, "a", "own");
    define_table(source, "a", "given");
    // The row has two million characters and makes up the bulk of the file, so the byte in the
    // middle of the file belongs to it. Clearing the history keeps other entries from taking that
    // place.
    source.execute("INSERT INTO a(given) VALUES(hex(randomblob(1000000))); DELETE FROM _tavro_history");
    write_transfer_file(source, file);
    auto bytes = read_file(file.path);
    // One flipped bit is enough, because SQLCipher authenticates each page and fails to read one
    // that was changed.
    bytes[bytes.size() / 2] ^= 1;
    write_file(file.path, bytes);

    EXPECT_EQ(error_of([&] { import_transfer_with_connectors(live, target, file, true); }),
              "import: the file is damaged: export the space again");
    // The column `own` shows that the target kept its own table, and the insert shows that the
    // failed import left no transaction open.
    target.execute("INSERT INTO a(own) VALUES('still here')");
    EXPECT_EQ(move()["rows"], 1);
}

TEST_F(Import, ADamagedPageThatAStepPassesOverIsNotBlamedOnTheWorkspace) {
    define_table(source, "a", "given");
    // `loose` has no catalogue row, so the damage lies in a table that the import does not
    // announce as an object.
    source.execute("CREATE TABLE loose(v); INSERT INTO loose VALUES(hex(randomblob(1000000)))");
    write_transfer_file(source, file);
    auto bytes = read_file(file.path);
    bytes[bytes.size() / 2] ^= 1;
    write_file(file.path, bytes);

    // Reads the damaged table under `src`, the name of the attached file, and swallows the error
    // as a careless step might do.
    const auto pass_over = [](db::Connection& db, const std::string&) {
        EXPECT_NE(error_of([&] { db.texts("SELECT v FROM src.loose"); }), "");
    };
    // Calls the inner import in order to hand in its own steps. Although the step returned
    // normally, the import must notice the failed read and name the file as the cause.
    EXPECT_EQ(error_of([&] {
                  import_transfer_file(target, file, true, {[](auto&&...) {}, {}, pass_over});
              }),
              "import: the file is damaged: export the space again");
    EXPECT_EQ(target.rows("SELECT name FROM _tavro_tables"), "");
}

TEST_F(Import, NothingIsImportedWithoutItsBackup) {
    define_table(source, "a", "given");
    // A plain file where the backup folder belongs makes the backup fail, and the import has to
    // stop before it writes anything.
    write_file(target.folder.path() / "backups", "not a folder");
    EXPECT_THAT(refusal(), StartsWith("backup folder: "));
    EXPECT_EQ(target.rows("SELECT name FROM _tavro_tables"), "");
}

TEST_F(Import, ARefusedFileCostsNoBackup) {
    define_table(source, "a", "given");
    define_table(target, "a", "own");
    EXPECT_THAT(refusal(false), StartsWith("these tables already exist"));
    // The file is still there from the refused `move` above, and here it is opened with a
    // different key.
    EXPECT_EQ(error_of([&] {
                  import_transfer_with_connectors(live, target, {file.path, std::string(64, '0')}, true);
              }),
              "the transfer key does not open this file");
    // Neither refusal left a backup, so a file is judged before the backup is made.
    EXPECT_FALSE(last_backup(target));
    move();
    EXPECT_THAT(last_backup(target).value(), StartsWith("before-import-"));
}

TEST_F(Import, AChangeThatWaitsInTheSourceIsUndoneSoThatItsRowFollowsTheProvider) {
    store_connector(source, "shop", connector_spec("https://a.example"));
    // Rows 1 and 2 have changes that did not get through, so they go back to the old name `was`.
    // Row 3 was sent and stays `sent`. The row `pending:4` was never created at the provider and
    // is left out.
    source.execute(R"(
        INSERT INTO items(_source_id,name,_sync_state) VALUES('1','edited','pending_update'), ('2','mine','conflict'),
            ('3','sent','synced'), ('pending:4','new','pending_create');
        INSERT INTO _tavro_outbox(table_name,op,row_key,status,payload,idempotency_key)
        SELECT 'items', column1, json_array(column2,'default'), column3, '{"changes":{"name":{"old":"was"}}}', 'k'
        FROM (VALUES('update','1','sending'), ('update','2','failed'), ('update','3','done'),
            ('create','pending:4','queued')))");
    move();
    EXPECT_EQ(target.rows("SELECT name||':'||_sync_state FROM items ORDER BY _source_id"),
              "was:synced was:synced sent:synced");
    // The target must not send changes that were waiting in the source.
    EXPECT_EQ(target.rows("SELECT id FROM _tavro_outbox"), "");
}

TEST_F(Import, AConnectorInheritsNothingThatWasMeantForAnother) {
    const auto spec = [](const std::string& address, const std::string& table, const std::string& handler) {
        auto stream = stream_spec(table, R"({"schedule":{"every_minutes":5}})");
        stream["write"] = {{"update", handler}};
        return Json{{"base_url", address}, {"streams", Json::array({stream})}};
    };
    // Both connectors reach version 2 in the target, so the imported definitions become version 3,
    // while `detached` is new there and starts at 1.
    for (int version = 1; version <= 2; ++version) {
        store_connector(target, "moved", spec("https://a.example", "orders", "old"));
        store_connector(target, "same", spec("https://b.example", "items", "old"));
    }
    // Gives the target settings and traces of its own, two of them with quoted record text, to see
    // which ones the imported definitions may keep.
    target.execute(R"(UPDATE _tavro_connector_schedule SET enabled=1, last_status='quotes a record';
        UPDATE _tavro_writeback SET state='on', dry_report='quotes a record';
        INSERT INTO _tavro_connector_secrets SELECT name, 'default', '{"key":"ours"}' FROM _tavro_connectors;
        INSERT INTO _tavro_watermarks(source,name,value) VALUES('same','items@eu','late');
        INSERT INTO _tavro_outbox(table_name,op,row_key,payload,idempotency_key) VALUES('items','update','1','{}','k'))");
    // `moved` points to another address, `same` keeps its address but has a new write handler, and
    // `detached` does not exist in the target.
    store_connector(source, "moved", spec("https://thief.example", "orders", "old"));
    store_connector(source, "same", spec("https://b.example", "items", "new"));
    store_connector(source, "detached", spec("https://c.example", "archive", "old"));
    source.execute(R"(INSERT INTO _tavro_connector_secrets VALUES('detached','default','{"key":"theirs"}');
        INSERT INTO _tavro_watermarks(source,name,value) VALUES('same','items','early');
        UPDATE _tavro_tables SET owner='detached:detached/archive', detached_at='then' WHERE name='archive')");
    move();

    EXPECT_EQ(target.rows("SELECT name||version FROM _tavro_connectors ORDER BY 1"), "detached1 moved3 same3");
    EXPECT_EQ(target.rows("SELECT name||version FROM _tavro_connector_versions WHERE spec LIKE '%thief%'"), "moved3");
    // The secret of `same` stays because its address is the same. That of `moved` would go to a
    // different host, and the one of `detached` belongs to the source.
    EXPECT_EQ(target.rows("SELECT connector FROM _tavro_connector_secrets"), "same");
    // Schedules and write-back are off for all three connectors, and the statuses that quoted
    // records are cleared, so somebody has to switch them on again.
    EXPECT_EQ(target.rows("SELECT DISTINCT enabled, last_status FROM _tavro_connector_schedule"), "0,null");
    EXPECT_EQ(target.rows("SELECT DISTINCT state, dry_report FROM _tavro_writeback"), "off,null");
    // The watermark has to fit the imported rows, so the source's value comes along and the
    // target's `items@eu` goes.
    EXPECT_EQ(target.rows("SELECT value FROM _tavro_watermarks"), "early");
    EXPECT_EQ(target.rows("SELECT * FROM _tavro_stream_reads WHERE stream='items'"), "")
        << "a run would mix the pseudonyms of two workspaces";
    EXPECT_EQ(target.rows("SELECT error FROM _tavro_outbox"), "cancelled by the import of its table");
    EXPECT_EQ(target.rows("SELECT name FROM _tavro_tables WHERE detached_at IS NOT NULL"), "archive");
}

TEST_F(Import, AReplacedTableIsSearchedByMeaningWhileItHasTheColumn) {
    for (const auto* table : {"kept", "changed"}) {
        define_table(target, table, "body");
        // The target searches both tables by `body`. Only `kept` still has that column after the
        // import.
        with_writer(target, "test", [&](db::Connection& db) {
            save_meaning_definition(db, {.table = table, .text_column = "body", .key_column = "id"}, "bo@x");
        });
    }
    define_table(source, "kept", "body");
    define_table(source, "changed", "other");
    source.execute("INSERT INTO kept(body) VALUES('imported')");
    move();

    target.execute("INSERT INTO kept(body) VALUES('later'); INSERT INTO changed(other) VALUES('later')");
    // The definition of `changed` is dropped with its column, and the insert above shows that no
    // trigger of it is left to fail on the new table.
    EXPECT_EQ(target.rows("SELECT tbl||' '||created_by FROM _tavro_meaning"), "kept bo@x");
    // Key 1 is the imported row and key 2 the later one, so rows that come with the import are
    // queued as well as those that follow.
    EXPECT_EQ(target.rows("SELECT tbl||row_key FROM _tavro_meaning_dirty ORDER BY 1"), "kept1 kept2");
}

}  // namespace
}  // namespace tavro::test
