#include "catalog/history.h"

#include <gmock/gmock.h>

#include "catalog/tables.h"
#include "support/space.h"

namespace tavro {
namespace {

using test::full_person;
using test::person;
using test::Space;

class History : public testing::Test {
  protected:
    History() {
        table_define({space, full_person()},
                     {.name = "people",
                      .columns = {{"email"}, {"city"}, {"age", "integer"}, {"rowid", "integer"}},
                      .primary_key = {"email", "city"}});
    }
    void write(const char* sql) {
        with_writer(space.store, "bo@example.com", [&](db::Connection& db) { db.batch(sql); });
    }
    Json changes(const Person& reader, std::int64_t limit = 50) {
        return table_history({space, reader}, {.table = "people", .limit = limit})["changes"];
    }

    Space space;
};

TEST_F(History, SeesAKeyThatIsSetAsTheRowNumber) {
    write("CREATE TABLE seats(id INTEGER PRIMARY KEY); INSERT INTO seats VALUES(1)");
    with_writer(space.store, "system", [](db::Connection& db) { create_history_triggers(db, "seats"); });
    write("UPDATE seats SET rowid=2; UPDATE seats SET OID=3; UPDATE seats SET _rowid_=4");
    EXPECT_EQ(store_reader(space)->count("SELECT count(*) FROM _tavro_history WHERE column_name='id'"), 3);
}

TEST_F(History, HoldsWholeRowsAndChangedValues) {
    write("INSERT INTO people(email, city, age, _updated_at) VALUES('a@x', 'Rome', 30, 'then')");
    write("UPDATE people SET age=30, city='Rome'");
    EXPECT_EQ(store_reader(space)->find<std::string>("SELECT _updated_at FROM people"), "then");
    write("UPDATE people SET age=31, rowid=7");
    EXPECT_NE(store_reader(space)->find<std::string>("SELECT _updated_at FROM people"), "then");
    write("DELETE FROM people");

    const auto found = changes(full_person());
    ASSERT_EQ(found.size(), 4U);
    EXPECT_EQ(found[0]["old"], *parse_json(R"({"email":"a@x","city":"Rome","age":31,"rowid":7})"));
    EXPECT_EQ(found[1]["column"], "rowid");
    auto age = found[2];
    EXPECT_EQ(age["at"], found[1]["at"]);
    age.erase("at");
    age.erase("write");
    EXPECT_EQ(
        json_text(age),
        R"({"actor":"bo@example.com","row_key":"[\"a@x\",\"Rome\"]","op":"update","column":"age","old":"30","new":"31"})");
    EXPECT_EQ(found[3]["op"], "insert");
    EXPECT_EQ(found[3]["old"], nullptr);
    EXPECT_EQ(changes(full_person(), 0).size(), 1U);
}

TEST_F(History, TellsTheChangesOfEachWriteApart) {
    write("INSERT INTO people(email, city, age) VALUES('a@x', 'Rome', 1), ('b@x', 'Oslo', 2)");
    write("UPDATE people SET age=9");
    write("UPDATE people SET age=5 WHERE city='Rome'");
    write("UPDATE _tavro_history SET import_id=NULL WHERE op='insert'");  // as earlier releases recorded them
    const auto found = changes(full_person());
    ASSERT_EQ(found.size(), 5U);
    EXPECT_EQ(found[1]["write"], found[2]["write"]);
    EXPECT_NE(found[0]["write"], found[1]["write"]);
    EXPECT_EQ(found[4]["write"], nullptr);
}

TEST_F(History, TellsTheChangesOfOneRow) {
    write(
        "INSERT INTO people(email, city, age) VALUES('a@x', '12', 1), ('b@x', '12', 2); UPDATE people SET age=9;"
        "CREATE TABLE seats(id INTEGER PRIMARY KEY, who TEXT);"
        "CREATE TABLE calls(_source_id TEXT, _connection TEXT, PRIMARY KEY(_source_id, _connection));"
        "INSERT INTO _tavro_tables(name,kind) VALUES('seats','table'), ('calls','table')");
    with_writer(space.store, "system", [](db::Connection& db) {
        for (const char* table : {"seats", "calls"}) create_history_triggers(db, table);
    });
    write("INSERT INTO seats VALUES(7, 'a'), (8, 'b'); INSERT INTO calls VALUES('7', 'default'), ('7', 'other')");
    const auto of_row = [&](const std::string& table, const std::string& key, const Person& reader = full_person()) {
        return table_history({space, reader}, {.table = table, .row_key = key});
    };
    EXPECT_EQ(of_row("people", R"(["a@x","12"])")["changes"].size(), 2U);
    EXPECT_EQ(of_row("people", R"(["a@x",12])")["changes"].size(), 2U);
    EXPECT_EQ(of_row("people", R"(["c@x","12"])")["changes"], Json::array());
    for (const auto* key : {"7", "[7]", R"(["7"])"}) EXPECT_EQ(of_row("seats", key)["changes"].size(), 1U) << key;
    EXPECT_EQ(of_row("calls", R"(["7","default"])")["changes"].size(), 1U);
    EXPECT_EQ(test::error_of([&] { of_row("people", "a@x"); }),
              "`row_key` lists the row's values of email, city, as the `row_key` of an answer");
    EXPECT_THAT(test::error_of([&] { of_row("people", R"(["a@x","12"])", person({"read"}, {"people.email"})); }),
                testing::HasSubstr("you do not see the whole key of 'people'"));
}

TEST_F(History, TellsAMassUpdatePageByPage) {
    write(
        "WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<1234) INSERT INTO people(email, city, age) SELECT i, "
        "'Rome', i FROM n");
    write("UPDATE people SET age=0");
    HistoryRequest request = {.table = "people", .limit = 5000};
    std::set<std::string> restored;
    for (const auto size : {500U, 500U, 500U, 500U, 468U}) {
        const auto page = table_history({space, full_person()}, request);
        EXPECT_EQ(page["changes"].size(), size);
        for (const auto& change : page["changes"])
            if (change["op"] == "update") restored.insert(json_text(change["old"]));
        request.before = page.value("before", "");
    }
    EXPECT_EQ(request.before, "");
    EXPECT_EQ(restored.size(), 1234U);
    request.before = "elsewhere";
    EXPECT_EQ(test::error_of([&] {
                  table_history({space, full_person()}, request);
              }),
              "`before` is none that table_history gave: leave it out for the newest changes");
}

TEST_F(History, KeepsEveryDigitOfANumber) {
    write("CREATE TABLE rates(id INTEGER PRIMARY KEY, rate REAL, note TEXT); INSERT INTO rates(rate) VALUES(0.1+0.2)");
    with_writer(space.store, "system", [](db::Connection& db) { create_history_triggers(db, "rates"); });
    write(
        "UPDATE rates SET rate=1e300/3; UPDATE rates SET rate=5, note=1234567.8912345678; DELETE FROM rates; INSERT "
        "INTO rates(rate) VALUES(2.0/3), (0.1)");
    auto db = store_reader(space);
    EXPECT_EQ(db->count("SELECT count(*) FROM _tavro_history WHERE column_name='rate' AND op='update' AND "
                        "CAST(old AS REAL) IN (0.1+0.2, 1e300/3)"),
              2);
    EXPECT_EQ(db->count("SELECT count(*) FROM _tavro_history WHERE op='delete' AND "
                        "CAST(json_extract(old, '$.note') AS REAL)=1234567.8912345678"),
              1);
    EXPECT_EQ(db->count("SELECT count(*) FROM _tavro_history WHERE op='insert' AND json_extract(new, '$.rate')=2.0/3"),
              1);
    EXPECT_EQ(db->texts("SELECT (0.1+0.2) || ' €' UNION ALL SELECT json_array(0.1)"),
              (std::vector<std::string>{"0.3 €", "[0.1]"}));
}

TEST_F(History, MovesTheTimeOfTheChangedRowOnly) {
    // A column may be called rowid, and hold the row number of another row.
    write(
        "INSERT INTO people(email, city, rowid, _updated_at) VALUES('a@x', 'Rome', 2, 'then'), ('b@x', 'Oslo', 1, "
        "'then')");
    write("UPDATE people SET age=5 WHERE email='a@x'");
    EXPECT_EQ(store_reader(space)->find<std::string>("SELECT email FROM people WHERE _updated_at='then'"), "b@x");
    write("INSERT INTO people(email, city, _loaded_at, _updated_at) VALUES('c@x', 'Bonn', 'loaded', NULL)");
    EXPECT_EQ(store_reader(space)->find<std::string>("SELECT _updated_at FROM people WHERE email='c@x'"), "loaded");
}

TEST_F(History, HidesHiddenColumnsEverywhere) {
    write("INSERT INTO people(email, city, age) VALUES('a@x', 'Rome', 30)");
    write("UPDATE people SET age=31, email='b@x'");
    write(
        "INSERT INTO _tavro_history(table_name, row_key, op, new) VALUES('people', 'oops', 'insert', "
        "'{\"email\":Inf}')");
    const auto reader = person({"read"}, {"people.email"});
    const auto found = changes(reader);
    EXPECT_EQ(json_text(found).find("a@x"), std::string::npos);
    EXPECT_EQ(json_text(found).find("b@x"), std::string::npos);
    ASSERT_EQ(found.size(), 3U);
    EXPECT_EQ(found[0]["new"], nullptr);
    EXPECT_EQ(found[0]["row_key"], nullptr);
    EXPECT_EQ(found[1]["column"], "age");
    EXPECT_EQ(found[1]["row_key"], R"([null,"Rome"])");
    EXPECT_EQ(json_text(found[2]["new"]), R"({"city":"Rome","age":30,"rowid":null})");
}

TEST_F(History, QuotesNamesOfImportedTables) {
    write(R"sql(CREATE TABLE "it's ""odd"""("a'b" TEXT, "c"";--" TEXT))sql");
    with_writer(space.store, "x", [](db::Connection& db) {
        create_history_triggers(db, "it's \"odd\"");
        db.batch(R"sql(INSERT INTO "it's ""odd""" VALUES('1', '2'); UPDATE "it's ""odd""" SET "a'b"='3')sql");
    });
    auto db = store_reader(space);
    EXPECT_EQ(db->find<std::string>("SELECT new FROM _tavro_history WHERE op='insert'"), R"({"a'b":"1","c\";--":"2"})");
    EXPECT_EQ(db->find<std::string>("SELECT table_name||row_key||column_name FROM _tavro_history WHERE op='update'"),
              "it's \"odd\"[1]a'b");
}

}  // namespace
}  // namespace tavro
