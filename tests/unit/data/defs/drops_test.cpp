#include "defs/drops.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "catalog/tables.h"
#include "defs/questions.h"
#include "guard/agent_write.h"
#include "imports/recipes.h"
#include "support/full_disk.h"
#include "support/space.h"

namespace tavro::test {
namespace {

class TableDrops : public testing::Test {
  protected:
    TableDrops() {
        for (const auto* name : {"orders", "people"})
            table_define({space, full_person()}, {.name = name, .columns = {{"code", "text"}}});
        EXPECT_EQ(write("orders"), "");
    }

    // The refusal, if there is one.
    std::string write(const std::string& table) {
        return error_of([&] {
            sql_execute({space, full_person()}, fmt::format("INSERT INTO {}(code) VALUES('a')", table), Json::array(),
                        {});
        });
    }

    void close(TableDrop& drop) {
        drop.close([](db::Connection&) { return std::vector<std::string>{"orders"}; });
    }

    Space space;
};

TEST_F(TableDrops, TheCopyHoldsAllThatIsLostWhileOthersWriteElsewhere) {
    TableDrop drop(space, "ana@example.com");
    close(drop);
    EXPECT_EQ(write("people"), "");
    EXPECT_EQ(write("orders"), "refused (INSERT): 'orders' is being dropped, as soon as a copy of the space is made");
    EXPECT_EQ(error_of([&] {
                  table_define({space, full_person()}, {.name = "orders", .columns = {{"more", "text"}}});
              }),
              "refused (table_define): 'orders' is being dropped, as soon as a copy of the space is made");
    EXPECT_EQ(error_of([&] {
                  import_recipe_save({space, full_person()}, "codes", {{"table", "orders"}, {"key_columns", {"code"}}});
              }),
              "'orders' is being dropped, and gets no other owner");
    const auto file = space.folder.path() / "backups" / "default" / drop.copy("before-drop-orders");
    EXPECT_EQ(write("people"), "");
    EXPECT_EQ(error_of([&] { table_drop({space, full_person()}, "orders"); }), "'orders' is being dropped already");
    drop.drop([](db::Connection& db) { drop_table(db, "orders"); });

    auto copy = db::Connection::reader(file);
    copy.batch("PRAGMA key = \"x'" + space.store.key_hex() + "'\"");
    EXPECT_EQ(copy.count("SELECT count(*) FROM orders"), 1);
    EXPECT_EQ(copy.count("SELECT count(*) FROM people"), 1);
    EXPECT_EQ(space.rows("SELECT count(*) FROM people"), "2");
    table_define({space, full_person()}, {.name = "orders", .columns = {{"code", "text"}}});
    EXPECT_EQ(write("orders"), "");
}

TEST_F(TableDrops, ShareACopyThatHoldsTheirTablesAsTheyWere) {
    const Caller ana(space, full_person());
    for (const auto* name : {"same", "changed", "described", "again"}) {
        table_define(ana, {.name = name, .columns = {{"code", "text"}}});
        EXPECT_EQ(write(name), "");
    }
    table_define(ana, {.name = "changed", .columns = {{"price", "real"}}});
    const auto set_price = [&](const std::string& price) {
        space.execute("UPDATE changed SET price=" + price + "; UPDATE changed SET _updated_at='then'");
    };
    set_price("0.3");
    EXPECT_EQ(table_drop(ana, "people")["backup"], nullptr) << "an empty table needs no copy";
    const auto first = table_drop(ana, "orders")["backup"];
    EXPECT_THAT(first.text(), testing::StartsWith("before-drop-orders-"));
    EXPECT_EQ(table_drop(ana, "same")["backup"], first);

    // The texts of both numbers have the same 15 digits.
    set_price("0.1+0.2");
    const auto second = table_drop(ana, "changed")["backup"];
    EXPECT_THAT(second.text(), testing::StartsWith("before-drop-changed-"));
    table_define(ana, {.name = "described", .columns = {{"code", "text"}}, .description = "new"});
    EXPECT_THAT(table_drop(ana, "described")["backup"].text(), testing::StartsWith("before-drop-described-"));
    table_drop(ana, "again");
    table_define(ana, {.name = "again", .columns = {{"code", "text"}}});
    EXPECT_EQ(write("again"), "");
    EXPECT_THAT(table_drop(ana, "again")["backup"].text(), testing::StartsWith("before-drop-again-"));

    // Old copies before a view's drop go by themselves.
    table_define(ana, {.name = "last", .columns = {{"code", "text"}}});
    EXPECT_EQ(write("last"), "");
    backup_before_view_drop(space, "v");
    EXPECT_THAT(table_drop(ana, "last")["backup"].text(), testing::StartsWith("before-drop-last-"));
}

TEST_F(TableDrops, DoNotTellWhatOthersHaveDropped) {
    table_define({space, full_person()}, {.name = "layoffs", .columns = {{"code", "text"}}});
    table_define({space, full_person()}, {.name = "own", .columns = {{"code", "text"}}});
    for (const auto* name : {"layoffs", "own"}) EXPECT_EQ(write(name), "");
    auto ben = full_person();
    ben.email = "ben@example.com";
    ben.hidden = {"layoffs"};
    const std::string name(table_drop({space, full_person()}, "layoffs")["backup"].text());
    EXPECT_EQ(table_drop({space, ben}, "own")["backup"], "before-drop-*" + name.substr(name.rfind('-')));
}

TEST_F(TableDrops, LikeThoseOfViewsAndQuestionsNeedTheRightDestructive) {
    const Person ana = person({"read", "write", "schema"});
    for (auto* drop : {table_drop, view_drop, question_drop})
        EXPECT_THAT(error_of([&] {
                        drop({space, ana}, "orders");
                    }),
                    testing::StartsWith("right 'destructive' missing"));
    EXPECT_EQ(write("orders"), "");
}

TEST_F(TableDrops, WithoutTheCopyTheTableStaysAndIsWrittenAgain) {
    space.execute("CREATE TABLE large AS SELECT randomblob(1000000)");
    {
        const FullDisk full;
        EXPECT_TRUE(error_of([&] { table_drop({space, full_person()}, "orders"); }).starts_with("backup failed: "));
    }
    EXPECT_EQ(write("orders"), "");
}

TEST_F(TableDrops, ATableThatTookTheNameMeanwhileStays) {
    TableDrop drop(space, "ana@example.com");
    close(drop);
    drop.copy("before-drop-orders");
    with_writer(space.store, "system", [](db::Connection& db) {
        drop_table(db, "orders");
        db.batch("CREATE TABLE orders(code); INSERT INTO orders VALUES('new')");
    });
    EXPECT_EQ(error_of([&] { drop.drop([](db::Connection& db) { drop_table(db, "orders"); }); }),
              "'orders' was replaced while the copy was made: nothing was dropped");
    EXPECT_EQ(space.rows("SELECT code FROM orders"), "new");
}

}  // namespace
}  // namespace tavro::test
