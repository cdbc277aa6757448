#include "erasing/erase.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/files.h"
#include "base/text.h"
#include "catalog/history.h"
#include "catalog/stream_tables.h"
#include "db/sql.h"
#include "support/space.h"

namespace tavro::test {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;

std::vector<std::string> catalogue(Space& space) {
    return store_reader(space)->texts(
        "SELECT name FROM pragma_table_list WHERE schema='main' AND type='table' AND name LIKE '\\_tavro\\_%' ESCAPE '\\'");
}

// The columns of a table that may hold a text.
std::vector<std::string> text_columns(Space& space, const std::string& table) {
    std::vector<std::string> names;
    for (const auto& column : sql::table_columns(*store_reader(space), table))
        if (column.type == "TEXT" || column.type == "BLOB") names.push_back(column.name);
    return names;
}

// A new table of the catalogue is part of this without being named anywhere.
TEST(Erasing, ForgetsNoTableOfTheCatalogue) {
    Space space;
    const auto tables = catalogue(space);
    ASSERT_GT(tables.size(), 40u);
    for (const auto& table : tables) {
        const auto columns = text_columns(space, table);
        if (columns.empty() || table == "_tavro_form_steps") continue;
        // NOT NULL numbers get one too.
        std::vector<std::string> names = columns, values(columns.size(), "'ana@example.com'");
        for (const auto& column : sql::table_columns(*store_reader(space), table)) {
            if (contains(names, column.name)) continue;
            names.push_back(column.name);
            values.push_back("1");
        }
        space.execute(fmt::format("INSERT INTO {}({}) VALUES({})", table, sql::idents(names), join(values, ",")));
    }

    const auto report = erase_person(space, {.texts = {"ana@example.com"}});
    for (const auto& table : tables) {
        if (table == "_tavro_vectors") continue;
        for (const auto& column : text_columns(space, table)) {
            const auto condition = fmt::format("instr({},'ana@')>0", sql::ident(column));
            if (space.rows(fmt::format("SELECT 1 FROM {} WHERE {}", table, condition)).empty()) continue;
            EXPECT_THAT(report.left, Contains(HasSubstr(column))) << table;
        }
    }
    EXPECT_EQ(space.rows("SELECT count(*) FROM _tavro_history"), "0");
    EXPECT_EQ(space.rows("SELECT actor, summary FROM _tavro_audit ORDER BY id LIMIT 1"), "erased,erased");
}

// A sealed table of a stream with two customers, a plain one in which somebody mentions them, and a view's stored rows.
struct Shop : Space {
    Shop() {
        const auto customers = read_stream("crm", *parse_json(R"({"name":"customers","target_table":"customers",
            "key_columns":["id"],"mapping":{"id":"id","name":"name","mail":"mail","phone":"phone"}})"));
        with_writer(*this, "system", [&](db::Connection& db) {
            sealed_table_create(db, customers);
            db.batch("CREATE TABLE orders(note TEXT, total INTEGER)");
            create_history_triggers(db, "orders");
        });
        execute(R"sql(
INSERT INTO customers(id,name,mail,phone,_source_id,_connection)
    VALUES('7','Ana Silva','ana@example.com','0601','7','default'), ('8','Diana','diana@example.com','0602','8','default');
UPDATE customers SET phone='0603';
INSERT INTO orders VALUES('for Ana@Example.com', 10), ('for diana@example.com', 20), ('gone', 30);
DELETE FROM orders WHERE total=30;
CREATE TABLE _tavro_mv_best(mail TEXT);
INSERT INTO _tavro_mv_best VALUES('ana@example.com'), ('diana@example.com');
CREATE TABLE _tavro_unread_1 AS SELECT * FROM _tavro_mv_best;)sql");
    }

    ErasureReport erase(std::vector<std::string> deleted = {}, std::vector<std::string> texts = {"ana@example.com"}) {
        return erase_person(*this, {.texts = std::move(texts), .deleted = std::move(deleted)});
    }
    std::string history(std::string_view table) {
        return rows(fmt::format("SELECT row_key, op FROM _tavro_history WHERE table_name='{}' ORDER BY id", table));
    }
};

TEST(Erasing, LeavesPeoplesRowsUntilSomebodyDecides) {
    Shop shop;
    const auto report = shop.erase();
    EXPECT_THAT(report.left, testing::ElementsAre(R"(1 row(s) of the table customers (mail): ["7","default"])",
                                                  "1 row(s) of the table orders (note): [1]"));
    EXPECT_EQ(shop.rows("SELECT mail FROM _tavro_mv_best"), "diana@example.com");
    EXPECT_EQ(shop.rows("SELECT mail FROM _tavro_unread_1"), "diana@example.com") << "a view is being refreshed";
    EXPECT_EQ(shop.rows("SELECT count(*) FROM customers"), "2");
    // The change of her phone number holds no text.
    EXPECT_EQ(shop.history("customers"), R"(["8","default"],insert ["7","default"],update ["8","default"],update)");
}

TEST(Erasing, DeletesARowOfASealedTableWithAllThatIsRecordedOfIt) {
    Shop shop;
    shop.execute(R"sql(
INSERT INTO _tavro_outbox(table_name,op,row_key,payload,idempotency_key) VALUES
    ('customers','update','["7","default"]','{}','a'), ('customers','update','["8","default"]','{}','b');
INSERT INTO _tavro_versions(table_name,source_id,connection,last_run) VALUES('customers','7','default',1))sql");
    const auto report = shop.erase({"Customers"});
    EXPECT_THAT(report.left, testing::ElementsAre(HasSubstr("orders")));
    EXPECT_EQ(shop.rows("SELECT id FROM customers"), "8");
    EXPECT_EQ(shop.history("customers"), R"(["8","default"],insert ["8","default"],update)");
    EXPECT_EQ(shop.rows("SELECT row_key FROM _tavro_outbox"), R"(["8","default"])");
    EXPECT_EQ(shop.rows("SELECT count(*) FROM _tavro_versions"), "0");
    EXPECT_EQ(shop.rows("SELECT sum(entries) FROM _tavro_outbox_totals"), "1");

    // The copy has all of it.
    ASSERT_TRUE(report.copy);
    auto copy = db::Connection::reader(*report.copy);
    copy.batch(fmt::format("PRAGMA key=\"x'{}'\"", shop.store.key_hex()));
    EXPECT_EQ(copy.count("SELECT count(*) FROM customers"), 2);
}

TEST(Erasing, KeepsThatAValueChangedInARowThatStays) {
    Shop shop;
    shop.execute(
        "UPDATE orders SET note='for ana@example.com' WHERE total=20; UPDATE orders SET note='x' WHERE total=20");
    shop.erase();
    EXPECT_EQ(shop.rows("SELECT old, new FROM _tavro_history WHERE table_name='orders' AND op='update'"),
              "for diana@example.com,erased erased,x");
}

TEST(Erasing, TakesTheWholeHistoryOfARowThatIsGone) {
    Shop shop;
    shop.execute("DELETE FROM customers WHERE id='7'");
    shop.erase();
    EXPECT_EQ(shop.history("customers"), R"(["8","default"],insert ["8","default"],update)");
}

TEST(Erasing, TakesTheHistoryOfANamedRow) {
    Shop shop;
    shop.erase({}, {R"(Customers ["8", "default"])"});
    EXPECT_EQ(shop.history("customers"), R"(["7","default"],insert ["7","default"],update)");
    EXPECT_EQ(shop.rows("SELECT count(*) FROM customers"), "2");
    shop.erase({"customers"}, {R"(customers ["8","default"])"});
    EXPECT_EQ(shop.rows("SELECT id FROM customers"), "7");
}

// Without a key of its own, a row is known by its number, which writing the file anew must not change.
TEST(Erasing, KeepsTheNumbersOfOtherRows) {
    Shop shop;
    shop.execute("DELETE FROM orders WHERE total=10");
    shop.erase();
    EXPECT_EQ(shop.rows("SELECT _rowid_ FROM orders"), "2");
}

TEST(Erasing, TellsOfAFileAndDeletesItById) {
    Shop shop;
    shop.execute(R"sql(
INSERT INTO _tavro_files(id,name) VALUES('f_0123456789ab','people.csv'), ('f_1123456789ab','Ana@example.com.txt');
INSERT INTO _tavro_file_blobs VALUES('f_0123456789ab',CAST('ana@example.com' AS BLOB)), ('f_1123456789ab','x'))sql");
    EXPECT_THAT(shop.erase().left, Contains("the file f_0123456789ab (people.csv) (data)"));
    EXPECT_THAT(shop.erase({"f_0123456789ab"}).left, Not(Contains(HasSubstr("file"))));
    EXPECT_EQ(shop.rows("SELECT count(*) FROM _tavro_file_blobs"), "0");
}

TEST(Erasing, ChangesNothingWhenItFails) {
    Shop shop;
    EXPECT_EQ(error_of([&] {
                  shop.erase({"orders", "nothing"});
              }),
              "'nothing' is neither one of your tables nor the id of a file");
    EXPECT_EQ(shop.rows("SELECT count(*) FROM orders"), "2");
    EXPECT_THAT(shop.history("customers"), HasSubstr("insert"));
    // No copy is made of a workspace that stays as it is.
    EXPECT_FALSE(shop.erase({}, {"nobody@example.com"}).copy);
    EXPECT_FALSE(std::filesystem::exists(shop.folder.path() / "backups"));
}

}  // namespace
}  // namespace tavro::test
