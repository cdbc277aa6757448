#include "defs/views.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <future>
#include <set>
#include <thread>

#include "base/cancel.h"
#include "base/text.h"
#include "catalog/history.h"
#include "catalog/tables.h"
#include "defs/checks.h"
#include "defs/drops.h"
#include "defs/question_runs.h"
#include "guard/read.h"
#include "store/unread_tables.h"
#include "support/eventually.h"
#include "unit/data/defs/shop.h"

namespace tavro {
namespace {

using test::error_of;
using test::full_person;
using test::person;
using testing::HasSubstr;
using testing::StartsWith;

class Views : public testing::Test {
  protected:
    Json define(const std::string& name, const std::string& sql, bool persisted = false,
                std::vector<std::string> optional = {}) {
        return view_define({shop, ana},
                           {.name = name, .sql = sql, .persisted = persisted, .optional_sources = optional});
    }
    std::string refusal(const std::string& name, const std::string& sql, bool persisted = false,
                        std::vector<std::string> optional = {}) {
        return error_of([&] { define(name, sql, persisted, optional); });
    }

    test::Shop shop;
    Person ana = full_person();
};

TEST_F(Views, APersistedViewIsComputedWhileOthersWrite) {
    define("slow", "SELECT id FROM orders", true);
    std::future<void> write;
    const auto write_meanwhile = [&](db::Call& call) {
        write = std::async(std::launch::async, [&] { shop.execute("DELETE FROM orders"); });
        call.result(std::int64_t{write.wait_for(test::kPatience) == std::future_status::ready});
    };
    {
        auto pooled = store_reader(shop);
        pooled->define("written_meanwhile", 0, db::Purity::changing, write_meanwhile);
    }
    with_writer(shop, "ana", [](db::Connection& db) {
        db.define("written_meanwhile", 0, db::Purity::changing, [](db::Call&) {});
        db.run("UPDATE _tavro_matviews SET sql='SELECT written_meanwhile() AS done, count(*) AS orders FROM orders'");
    });
    refresh_matview(shop, "ana", "slow");
    EXPECT_EQ(shop.json_rows("SELECT done, orders > 0 FROM slow"), "[[1,1]]");
    EXPECT_EQ(shop.json_rows("SELECT count(*) FROM orders"), "[[0]]");
}

TEST_F(Views, APersistedViewIsNotEvenTriedOnWhatIsWithheld) {
    shop.execute(
        "CREATE TABLE records(id, name, _raw); INSERT INTO records VALUES(1, 'Ann', 'all of the record');"
        "INSERT INTO _tavro_tables(name, kind) VALUES('records', 'table')");
    ana.hidden = {"records.name"};
    for (const std::string sql :
         {"SELECT date_trunc(_raw, '2024-01-01') AS day FROM records", "SELECT id FROM records"}) {
        EXPECT_EQ(
            refusal("tried", sql, true),
            "persisted view refused: part of what it reads is hidden from you, and so its rows would be. Define a "
            "plain view (materialize=false)");
    }
    define("tried", "SELECT id FROM records");
    const auto read = [&](const std::string& sql) {
        return json_text(sql_guard_read({shop, ana}, sql, Json::array(), 10)["rows"]);
    };
    EXPECT_EQ(read("SELECT * FROM tried"), "[[1]]");
    define("above", "SELECT id FROM tried");
    EXPECT_EQ(view_drop({shop, ana}, "tried")["dropped"], "tried");
    EXPECT_EQ(view_drop({shop, ana}, "above")["dropped"], "above") << "it is broken by now, and its author's";
}

TEST_F(Views, ChangeBetweenPlainAndPersisted) {
    const std::string big = "SELECT id, amount*2 AS twice FROM orders WHERE amount>5 -- the big ones";
    EXPECT_EQ(json_text(define("big", big + "\n;; ")),
              R"({"view":"big","columns":["id","twice"],"persisted":false,"rows":null,"duration_ms":null})");
    EXPECT_EQ(shop.json_rows("SELECT * FROM big"), "[[1,20.0],[2,40.0]]");

    const auto persisted = define("big", big, true);
    EXPECT_EQ(persisted["rows"], 2);
    shop.execute("DELETE FROM orders WHERE id=1");
    EXPECT_EQ(shop.json_rows("SELECT * FROM big"), "[[1,20.0],[2,40.0]]");
    EXPECT_EQ(view_refresh({shop, ana}, "big")["rows"], 1);
    EXPECT_EQ(shop.json_rows("SELECT * FROM big"), "[[2,40.0]]");

    define("big", big);
    EXPECT_EQ(shop.json_rows(
                  "SELECT name FROM sqlite_master WHERE name='_tavro_mv_big' UNION SELECT name FROM _tavro_matviews"),
              "[]");
    EXPECT_EQ(shop.json_rows("SELECT kind, depends_on FROM _tavro_deps"), R"([["view","orders"]])");
    EXPECT_EQ(error_of([&] {
                  view_refresh({shop, ana}, "big");
              }),
              "'big' is not a persisted view (define it with materialize=true)");
}

TEST_F(Views, WhoeverGoesByAPersistedViewLearnsThatItIsBehindItsTables) {
    with_writer(shop, "ana", [](db::Connection& db) { create_history_triggers(db, "orders"); });
    define("kept", "SELECT * FROM orders", true);
    define("twice", "SELECT 2*amount AS amount FROM kept", true);
    question_define({shop, ana},
                    {.name = "sum", .base = "SELECT * FROM kept", .measures = {{"sum", "sum(amount)"}}, .params = {}});
    question_define({shop, ana},
                    {.name = "least", .base = "SELECT :least AS value FROM kept", .params = {{"least", 1}}});
    check_define({shop, ana}, {.name = "cheap", .sql = "SELECT * FROM twice WHERE amount<1"});
    // What a query, a question, a series and a check say, each of it once.
    const auto said = [&] {
        const Json answers[] = {
            sql_guard_read({shop, ana}, "SELECT count(*) FROM kept", Json::array(), 1),
            question_run({shop, ana}, {.name = "sum"}),
            question_run({shop, ana}, {.name = "least", .each = {{"least", {1, 2}}}}),
            check_run({shop, ana}, {})["checks"][0],
        };
        std::set<std::string> sentences;
        for (const auto& answer : answers) sentences.insert(answer.value("behind", "nothing"));
        return join(std::vector(sentences.begin(), sentences.end()), "|");
    };
    const auto behind = [](const std::string& views) {
        return fmt::format(
            "these persisted views were computed before their tables changed: {}. `view_refresh` computes "
            "one anew",
            views);
    };
    EXPECT_EQ(said(), "nothing");
    shop.execute("INSERT INTO customers(name) VALUES('Dan')");
    EXPECT_EQ(said(), "nothing") << "they do not read that table";
    shop.execute("INSERT INTO orders(amount) VALUES(195)");
    EXPECT_EQ(said(), behind("kept, twice") + "|" + behind("kept"));
    view_refresh({shop, ana}, "twice");
    EXPECT_EQ(said(), behind("kept, twice") + "|" + behind("kept")) << "it has copied the old rows again";
    view_refresh({shop, ana}, "kept");
    EXPECT_EQ(said(), "nothing|" + behind("twice"));
    view_refresh({shop, ana}, "twice");
    EXPECT_EQ(said(), "nothing");
    shop.execute("UPDATE _tavro_matviews SET versions=NULL");
    view_refresh({shop, ana}, "twice");
    EXPECT_EQ(said(), behind("kept, twice") + "|" + behind("kept")) << "after a move both need a refresh";
    shop.execute("DELETE FROM orders WHERE amount=195");
    shop.bind_by_policy(ana);
    EXPECT_EQ(said(), "nothing") << "computed anew for whoever is bound";
}

TEST_F(Views, APersistedViewIsBehindAViewThatWasRedefinedAtOnce) {
    define("least", "SELECT min(amount) AS amount FROM orders");
    define("kept", "SELECT * FROM least", true);
    const auto is_behind = [&] {
        return sql_guard_read({shop, ana}, "SELECT * FROM kept", Json::array(), 1).contains("behind");
    };
    EXPECT_FALSE(is_behind());
    define("least", "SELECT max(amount) AS amount FROM orders");
    EXPECT_TRUE(is_behind());
    view_refresh({shop, ana}, "kept");
    EXPECT_FALSE(is_behind());
}

TEST_F(Views, ARefreshTakesWhateverTheSourceIsNow) {
    with_writer(shop, "ana", [](db::Connection& db) { create_history_triggers(db, "orders"); });
    define("earlier", "SELECT count(*) AS amount FROM orders WHERE amount=195", true);
    shop.execute("INSERT INTO orders(amount) VALUES(195)");
    define("least", "SELECT min(amount) AS amount FROM orders");
    // The clock stood wrong.
    shop.execute("UPDATE _tavro_tables SET created_at='2999-01-01 00:00:00.000' WHERE name='least'");
    define("kept", "SELECT * FROM least", true);
    const auto refreshed = [&] {
        view_refresh({shop, ana}, "kept");
        return shop.json_rows("SELECT * FROM kept");
    };
    define("least", "SELECT 7 AS amount");
    EXPECT_EQ(refreshed(), "[[7]]");
    define("least", "SELECT amount FROM orders WHERE amount=195");
    EXPECT_EQ(refreshed(), "[[195.0]]");
    define("least", "SELECT * FROM earlier");
    EXPECT_EQ(refreshed(), "[[0]]") << "rows that are behind the table count too";
    view_drop({shop, ana}, "least");
    table_define({shop, ana}, {.name = "least", .columns = {{.name = "amount"}}});
    EXPECT_EQ(refreshed(), "[]");
}

TEST_F(Views, WhoeverReadsAllThatAPersistedViewReadsBringsItBack) {
    define("kept", "SELECT amount FROM orders", true);
    define("secret", "SELECT amount FROM orders", true);
    define("told", "SELECT id FROM customers", true);
    // As after an import.
    shop.execute("UPDATE _tavro_matviews SET versions=NULL");
    ana.hidden = {"customers.name", "secret"};
    const auto read = [&] { return sql_guard_read({shop, ana}, "SELECT * FROM kept", Json::array(), 10)["row_count"]; };
    const auto refresh = [&](const std::string& name) { return view_refresh({shop, ana}, name); };
    EXPECT_THAT(error_of(read), StartsWith("refused: "));
    refresh("kept");
    EXPECT_GT(read(), 0);
    for (const std::string name : {"told", "secret"})
        EXPECT_THAT(error_of([&] { refresh(name); }), HasSubstr("is not a persisted view")) << name;
}

TEST_F(Views, APersistedViewAnswersLikeThePlainOne) {
    shop.execute("CREATE TABLE codes(code TEXT); INSERT INTO codes VALUES('1'),('01'),('2')");
    const std::string select =
        "SELECT id + 0 AS nr, id || '' AS text, CAST(amount AS DECIMAL(10,2)) AS price, amount FROM orders "
        "UNION ALL SELECT id + 10, id, 1.0 * id, id FROM customers WHERE id = 3";
    define("plain", select);
    define("stored", select, true);
    const std::pair<std::string, std::string> cases[] = {
        {"SELECT code, nr FROM codes LEFT JOIN {} ON nr = code", R"([["1",1],["01",null],["2",2]])"},
        {"SELECT nr FROM {} WHERE nr IN (SELECT code FROM codes)", "[[1],[2]]"},
        {"SELECT o.id, text FROM {} JOIN orders o ON o.id = text WHERE nr < 3", R"([[1,"1"],[2,"2"]])"},
        {"SELECT nr FROM {} WHERE text = 1", "[]"},
        {"SELECT price, price / 4, amount / 4 FROM {}", "[[10.0,2.5,2.5],[20.0,5.0,5.0],[5.0,1.25,1.25],[3.0,0.75,0]]"},
    };
    for (const auto& [sql, answer] : cases) {
        for (const std::string view : {"plain", "stored"})
            EXPECT_EQ(shop.json_rows(replace_all(sql, "{}", view)), answer) << view << ": " << sql;
    }
}

// The first table has numbers, and the second one texts.
TEST_F(Views, APersistedViewOfNumbersAndTextsJoinsLikeThePlainOne) {
    shop.execute("CREATE TABLE codes(code TEXT); INSERT INTO codes VALUES('1'),('01')");
    for (const std::string name : {"plain", "stored"}) {
        define(name, "SELECT id AS nr FROM orders UNION ALL SELECT code FROM codes", name == "stored");
        EXPECT_EQ(shop.json_rows("SELECT code, nr FROM codes JOIN " + name + " ON nr = code"),
                  R"([["1","1"],["01","01"]])")
            << name;
    }
}

// Where the columns have no type, the index of a join holds its keys as they are compared.
TEST_F(Views, ManyRowsOfAPersistedViewAreJoinedAtOnce) {
    shop.execute(
        "CREATE TABLE many(id INTEGER PRIMARY KEY, code TEXT); INSERT INTO many(code) "
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<30000) SELECT 'c' || i FROM n");
    define("stored", "SELECT id + 0 AS nr, lower(code) AS code, (1234567890123450000 + id) || '' AS digits FROM many",
           true);
    for (const std::string condition : {"v.nr = m.id", "v.code = m.code"}) {
        const auto sql = "SELECT count(v.nr) FROM many m LEFT JOIN stored v ON " + condition;
        EXPECT_EQ(json_text(sql_guard_read({shop, ana}, sql, Json::array(), 1)["rows"]), "[[30000]]") << condition;
    }
    shop.execute("CREATE TABLE sizes(size REAL); INSERT INTO sizes SELECT digits FROM stored LIMIT 1000");
    EXPECT_EQ(shop.json_rows("SELECT count(digits) FROM sizes LEFT JOIN stored ON digits = size"), "[[1000]]")
        << "each is equal to one text, and not to those that would become the same number";
}

TEST_F(Views, RefuseAndLeaveEverythingAsItWas) {
    define("big", "SELECT * FROM orders", true);
    const struct {
        std::string name, sql;
        bool persisted;
        std::vector<std::string> optional;
        std::string refusal;
    } cases[] = {
        {"Big", "SELECT 1", false, {}, "view 'Big' is invalid"},
        {"big", "DELETE FROM orders", false, {}, "a view must be a SELECT (or WITH) statement"},
        {"big", "SELECT 1; SELECT 2", false, {}, "a view: one statement, no ';'"},
        {"big", "SELECT * FROM customers", false, {"orders"}, "`optional_sources` needs a persisted view"},
        {"big", "SELECT * FROM nowhere", false, {}, "view refused: "},
        {"big", "SELECT * FROM big", true, {}, "persisted view refused: no such table"},
        {"big",
         "SELECT abs(-9223372036854775807-id) AS a FROM customers",
         true,
         {},
         "persisted view refused: integer overflow"},
        {"orders", "SELECT * FROM customers", true, {}, "'orders' exists and is a table, not a view"},
    };
    const std::string state =
        "SELECT sql FROM sqlite_master UNION ALL SELECT depends_on FROM _tavro_deps UNION ALL SELECT name FROM "
        "_tavro_columns";
    const auto before = shop.json_rows(state);
    for (const auto& c : cases)
        EXPECT_THAT(refusal(c.name, c.sql, c.persisted, c.optional), StartsWith(c.refusal)) << c.sql;
    EXPECT_EQ(shop.json_rows(state), before);
    EXPECT_EQ(shop.json_rows("SELECT count(*) FROM big"), "[[3]]");

    ana.rights = {"read", "schema"};
    EXPECT_THAT(refusal("other", "SELECT 1", true), StartsWith("right 'write' missing"));
}

// A purged source must not open a way around the guarded read: the rows would be copied where everyone reads them.
TEST_F(Views, APersistedViewNeverCopiesWhatItsAuthorMayNotRead) {
    shop.purge("orders", R"(["id"])");
    const std::string secrets = "SELECT vals FROM _tavro_connector_secrets";
    const std::vector<std::string> leaks = {secrets, "SELECT 1 FROM orders UNION ALL " + secrets,
                                            "SELECT sqlcipher_export('main')",
                                            "SELECT * FROM customers) , (SELECT vals FROM _tavro_connector_secrets"};
    for (const auto& sql : leaks)
        EXPECT_THAT(refusal("leak", sql, true, {"orders"}), StartsWith("view refused: ")) << sql;

    define("master", "SELECT c.id, o.id AS o FROM customers c LEFT JOIN orders o ON o.id=c.id", true, {"orders"});
    shop.execute("UPDATE _tavro_matviews SET sql='" + secrets + "'");
    EXPECT_THAT(error_of([&] { view_refresh({shop, ana}, "master"); }), StartsWith("refresh refused: "));

    ana.hidden = {"customers.city"};
    EXPECT_THAT(refusal("leak", "SELECT city FROM customers", true, {"orders"}), HasSubstr("not in your read rights"));
    ana.hidden = {"orders"};
    EXPECT_EQ(refusal("leak", "SELECT * FROM orders", true, {"orders"}),
              "view refused: the table 'orders' is not in your read rights");
    ana.hidden = {};
    shop.bind_by_policy(ana);
    EXPECT_THAT(refusal("count", "SELECT 1 AS one FROM customers", true), HasSubstr("an access policy applies to you"));
    EXPECT_EQ(shop.json_rows("SELECT name FROM sqlite_master WHERE name IN ('leak','count')"), "[]");
}

TEST_F(Views, APurgedOptionalSourceReadsAsNull) {
    const std::string master =
        "WITH o AS (SELECT * FROM orders) SELECT c.name, o.amount FROM customers c LEFT JOIN o ON o.customer=c.id";
    define("master", master, true, {"Orders"});
    EXPECT_EQ(shop.json_rows("SELECT count(*) FROM master"), "[[4]]");
    shop.purge("orders", R"(["id","customer","amount"])");
    EXPECT_EQ(view_refresh({shop, ana}, "master")["rows"], 3);
    EXPECT_EQ(shop.json_rows("SELECT * FROM master"), R"([["Ana",null],["Ben",null],["Cleo",null]])");
    EXPECT_EQ(define("again", master, true, {"orders"})["rows"], 3);
    EXPECT_THAT(refusal("needs_it", master, true), StartsWith("view refused: "));

    shop.execute("UPDATE _tavro_purged SET columns=NULL");
    EXPECT_THAT(error_of([&] { view_refresh({shop, ana}, "master"); }), StartsWith("refresh refused: "));
}

TEST_F(Views, AnEndlessPersistedViewIsStopped) {
    define("numbers", "SELECT 1 AS n", true);
    shop.execute(
        "UPDATE _tavro_matviews SET sql='WITH RECURSIVE n(n) AS (SELECT 1 UNION ALL SELECT n+1 FROM n) SELECT n FROM "
        "n'");
    EXPECT_THAT(error_of([&] { refresh_matview(shop, "ana", "numbers", std::chrono::seconds(0)); }),
                StartsWith("persisted view refused: interrupted after 0 s"));
    EXPECT_EQ(shop.json_rows("SELECT * FROM numbers"), "[[1]]");
    // Nothing of the limit stays on the writer.
    EXPECT_EQ(define("later", "SELECT * FROM orders a, orders b, orders c", true)["rows"], 27);
}

TEST_F(Views, AnEndlessPersistedViewHoldsUpNobodyAndEndsWithItsCaller) {
    const auto folder = shop.store.file().parent_path();
    const auto files = [&] { return std::distance(std::filesystem::directory_iterator(folder), {}); };
    const auto usual = files();
    CancelFlag gone;
    const Caller waiting(shop, ana, gone.token());
    auto defined = std::async(std::launch::async, [&] {
        return error_of([&] {
            view_define(waiting,
                        {.name = "endless",
                         .sql = "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n) SELECT i FROM n",
                         .persisted = true});
        });
    });
    ASSERT_TRUE(test::eventually([&] { return files() > usual; }));
    shop.execute("UPDATE orders SET amount=amount+1");
    EXPECT_EQ(defined.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
    gone.raise();
    EXPECT_EQ(defined.get(), "persisted view refused: cancelled");
    EXPECT_EQ(files(), usual);
}

// A view whose rows take several turns of the writer.
class LargeViews : public Views {
  protected:
    static constexpr std::int64_t kRows = 60'000;

    LargeViews() {
        shop.execute(
            "CREATE TABLE visits(id, page);"
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<60000) "
            "INSERT INTO visits SELECT i, hex(zeroblob(50)) FROM n");
        define("busy", "SELECT 'old' AS state, id, page FROM visits", true);
        with_writer(shop, "ana", [](db::Connection& db) {
            db.run("UPDATE _tavro_matviews SET sql='SELECT ''new'' AS state, id, page FROM visits'");
        });
    }

    // Calls the body again and again on the writer while the view is refreshed, and gives the error of the refresh.
    std::string refresh_between(const std::function<void(db::Connection&)>& body, std::stop_token cancel = {}) {
        const std::jthread others([&](std::stop_token end) {
            while (!end.stop_requested()) with_writer(shop, "ben", body);
        });
        return error_of([&] { view_refresh({shop, ana, cancel}, "busy"); });
    }
    static std::string unread_table(db::Connection& db) {
        return db.find<std::string>("SELECT name FROM sqlite_master WHERE name GLOB '_tavro_unread_*'").value_or("");
    }
    std::string states() { return shop.json_rows("SELECT state, count(*) FROM busy GROUP BY 1"); }
};

TEST_F(LargeViews, AreWrittenWhileOthersWriteAndChangeAllAtOnce) {
    std::set<std::int64_t> written;
    std::set<std::string> states_seen;
    EXPECT_EQ(refresh_between([&](db::Connection& db) {
                  if (const auto table = unread_table(db); !table.empty())
                      written.insert(db.count("SELECT count(*) FROM " + table));
                  states_seen.insert(json_text(db.texts("SELECT DISTINCT state FROM busy")));
              }),
              "");
    EXPECT_GT(written.size(), 2u) << "others wrote in between";
    EXPECT_THAT(states_seen, testing::IsSubsetOf({R"(["old"])", R"(["new"])"}));
    EXPECT_EQ(states(), R"([["new",60000]])");
    EXPECT_EQ(shop.json_rows("SELECT rows FROM _tavro_matviews"), "[[60000]]");

    EXPECT_NE(unread_table(*store_reader(shop)), "") << "the old rows are deleted later, in turns";
    delete_unread_tables(shop);
    EXPECT_EQ(unread_table(*store_reader(shop)), "");
    EXPECT_EQ(states(), R"([["new",60000]])");
}

TEST_F(LargeViews, ShowTheRowsOfWhoeverBeganLast) {
    auto slow = std::async(std::launch::async, [&] { return view_refresh({shop, ana}, "busy")["rows"]; });
    const auto delete_once_read = [](db::Connection& db) {
        return !unread_table(db).empty() && db.run("DELETE FROM visits WHERE id>10") > 0;
    };
    ASSERT_TRUE(test::eventually([&] { return with_writer(shop, "ben", delete_once_read); }));
    EXPECT_EQ(view_refresh({shop, ana}, "busy")["rows"], 10);
    slow.wait();
    EXPECT_EQ(states(), R"([["new",10]])") << "also where the change left no record";
}

TEST_F(LargeViews, StayEmptyWhenTheirRowsWereTakenMeanwhile) {
    EXPECT_EQ(refresh_between([&](db::Connection& db) {
                  if (!unread_table(db).empty()) empty_matviews_of(shop, db, {"visits"}, LostViews::empty);
              }),
              "");
    EXPECT_EQ(states(), "[]");
}

TEST_F(LargeViews, KeepTheirRowsWhenTheCallerLeaves) {
    CancelFlag gone;
    const auto error = refresh_between(
        [&](db::Connection& db) {
            if (!unread_table(db).empty()) gone.raise();
        },
        gone.token());
    EXPECT_EQ(error, "persisted view refused: cancelled");
    EXPECT_EQ(states(), R"([["old",60000]])");
    delete_unread_tables(shop);
    EXPECT_EQ(unread_table(*store_reader(shop)), "");
}

TEST_F(LargeViews, NeitherReadThemselvesNorForgetTheEarlierView) {
    for (const std::string own : {"busy", "_tavro_mv_busy"}) {
        EXPECT_THAT(refusal("busy", "SELECT * FROM " + own, true), StartsWith("persisted view refused: no such table"));
    }
    EXPECT_EQ(states(), R"([["old",60000]])");
    // A view that does not compile forbids no other.
    shop.execute("CREATE VIEW broken AS SELECT a FROM nowhere");
    EXPECT_EQ(define("busy", "SELECT 'newer' AS state, id, page FROM visits", true)["rows"], kRows);
    define("busy", "SELECT 'plain' AS state");
    define("busy", "SELECT id, page FROM visits", true);
    view_drop({shop, ana}, "busy");
    EXPECT_NE(unread_table(*store_reader(shop)), "") << "the rows of a large one go in turns, so that nobody waits";
    delete_unread_tables(shop);
    EXPECT_EQ(shop.json_rows("SELECT name FROM sqlite_master WHERE name GLOB '_tavro_mv_*' OR name GLOB "
                             "'_tavro_unread_*'"),
              "[]");
}

TEST_F(Views, DropsTakeABackupAndNameWhatFails) {
    define("big", "SELECT * FROM orders", true);
    define("bigger", "SELECT * FROM Big");
    question_define({shop, ana}, {.name = "big", .base = "SELECT count(*) AS value FROM BIG"});
    question_define({shop, ana}, {.name = "other", .base = "SELECT 'big' AS value FROM orders"});
    check_define({shop, ana}, {.name = "sound", .sql = "SELECT * FROM bigger"});
    const auto answer = view_drop({shop, ana}, "big");
    EXPECT_EQ(json_text(answer["now_failing"]), R"(["question:big","check:sound","view:bigger"])");
    const auto backup = shop.folder.path() / "backups" / "default" / answer["backup"].get<std::string>();
    EXPECT_THAT(backup.filename().string(), StartsWith("before-drop-big-"));
    auto copy = db::Connection::reader(backup);
    copy.batch("PRAGMA key = \"x'" + shop.store.key_hex() + "'\"");
    EXPECT_EQ(copy.count("SELECT count(*) FROM _tavro_mv_big"), 3);
    EXPECT_EQ(
        shop.json_rows("SELECT name FROM sqlite_master WHERE name IN ('big','_tavro_mv_big') UNION "
                       "SELECT name FROM _tavro_matviews UNION SELECT name FROM _tavro_tables WHERE name='big' UNION "
                       "SELECT object FROM _tavro_deps WHERE object='big' AND kind<>'question'"),
        "[]");
}

TEST_F(Views, TakeWhatIsBuiltOnThemAlongToOtherTables) {
    define("recent", "SELECT id FROM orders");
    define("newest", "SELECT * FROM recent");
    question_define({shop, ana}, {.name = "count", .base = "SELECT count(*) AS value FROM newest"});
    define("recent", "SELECT id FROM customers");
    EXPECT_EQ(json_text(table_drop({shop, ana}, "orders")["now_failing"]), "[]");
    EXPECT_EQ(json_text(table_drop({shop, ana}, "customers")["now_failing"]),
              R"(["question:count","view:newest","view:recent"])");
}

TEST_F(Views, TablesAreDroppedUnlessAToolFillsThem) {
    define("big", "SELECT * FROM orders");
    define("orders_active", "SELECT * FROM orders");
    shop.execute("UPDATE _tavro_tables SET owner='connector:crm/deals', sealed_at='x' WHERE name='orders'");
    EXPECT_EQ(error_of([&] { view_drop({shop, ana}, "orders"); }), "'orders' is a table: use table_drop");
    EXPECT_EQ(error_of([&] { table_drop({shop, ana}, "big"); }), "'big' is a view: use view_drop");
    EXPECT_EQ(error_of([&] {
                  table_drop({shop, ana}, "_tavro_people");
              }),
              "'_tavro_people' is not a declared object of this space");
    EXPECT_THAT(error_of([&] {
                    table_drop({shop, ana}, "orders");
                }),
                StartsWith("'orders' is a sealed table owned by connector:crm/deals: dropping it"));
    EXPECT_FALSE(std::filesystem::exists(shop.folder.path() / "backups"));

    shop.execute("UPDATE _tavro_tables SET detached_at='x' WHERE name='orders'");
    // Without a backup nothing is dropped.
    std::ofstream(shop.folder.path() / "backups") << "in the way";
    EXPECT_THAT(error_of([&] { table_drop({shop, ana}, "orders"); }), StartsWith("backup folder: "));
    std::filesystem::remove(shop.folder.path() / "backups");
    // Somebody's own view stays, though it has the name that a stream's table would give to its view.
    EXPECT_EQ(json_text(table_drop({shop, ana}, "orders")["now_failing"]), R"(["view:big","view:orders_active"])");
    EXPECT_EQ(shop.json_rows("SELECT name FROM sqlite_master WHERE name LIKE 'orders%'"), R"([["orders_active"]])");
}

}  // namespace
}  // namespace tavro
