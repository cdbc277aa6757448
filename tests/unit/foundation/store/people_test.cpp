#include "store/people.h"

#include <gmock/gmock.h>

#include "support/space.h"

namespace tavro {
namespace {

using test::error_of;
using test::Space;
using Texts = std::vector<std::string>;

TEST(People, DefaultRightsCountAtFirstSightOnly) {
    Space space;
    const auto first = person_touch(space, "  Ana@Example.COM ", Texts{"write", "read", "owner"});
    EXPECT_EQ(first.email, "ana@example.com");
    EXPECT_EQ(first.rights, (std::set<std::string>{"read", "write"}));
    EXPECT_EQ(person_touch(space, "ana@example.com", Texts{"govern"}).rights, first.rights);
    EXPECT_EQ(
        error_of([&] { require_right(first, "schema"); }),
        "right 'schema' missing for this person (rights: read, write). The administrator grants them; no tool widens "
        "them.");
    EXPECT_EQ(
        error_of([&] { require_right(person_touch(space, "bo@x", {}), "read"); }),
        "right 'read' missing for this person (rights: none). The administrator grants them; no tool widens them.");
    for (const auto& identity :
         {std::string(), std::string("nobody"), std::string("ana@x, bo@x"), "a@" + std::string(199, 'x')})
        EXPECT_EQ(error_of([&] { person_touch(space, identity, {}); }),
                  "person identity missing or invalid (header x-tavro-person)");
}

TEST(People, SavingReplacesBothListsOrNothing) {
    Space space;
    EXPECT_EQ(json_text(person_set(space, " Ana@X ", Texts{"read", "read"}, Texts{"pay", "people.email"})),
              R"({"email":"ana@x","rights":["read","read"],"hidden":["pay","people.email"]})");
    EXPECT_EQ(error_of([&] {
                  person_set(space, "ana@x", Texts{"read", "admin"}, {});
              }),
              "unknown right 'admin' (valid: read, write, schema, destructive, govern, push)");
    EXPECT_EQ(error_of([&] { person_set(space, "ana@x; bo@x", Texts{"read"}, {}); }),
              "'ana@x; bo@x' is not one person's e-mail address");
    for (const auto* entry : {"pay; people", "pay,people", "people.", ".email", "people.*", "main.people.email"})
        EXPECT_THAT(error_of([&] { person_set(space, "ana@x", Texts{"read"}, Texts{entry}); }),
                    testing::HasSubstr("would hide nothing"));
    const auto ana = person_touch(space, "ana@x", {});
    EXPECT_TRUE(ana.hides_column("PAY", "anything"));
    EXPECT_TRUE(ana.hides_column("people", "Email"));
    EXPECT_FALSE(ana.hides_table("people"));
    EXPECT_EQ(list_people(space)["people"][0]["rights"], Json({"read", "read"}));
    EXPECT_EQ(remove_person(space, "admin", "ANA@x ")["removed"], 1);
    EXPECT_EQ(remove_person(space, "admin", "ana@x")["removed"], 0);
}

TEST(People, AnEntryOfAnEarlierReleaseKeepsNobodyFromTakingARightAway) {
    Space space;
    space.execute(
        R"(INSERT INTO _tavro_people(email, rights, hidden) VALUES('ana@x', '["read","write"]', '["orders.*","pay"]'))");
    EXPECT_EQ(json_text(person_change(space, "ana@x", {{"write", false}}, {{"people", true}})),
              R"({"email":"ana@x","rights":["read"],"hidden":["orders.*","pay","people"]})");
    person_set(space, "ana@x", Texts{}, Texts{"orders.*"});
    EXPECT_THAT(error_of([&] {
                    person_change(space, "ana@x", {}, {{"pay.*", true}});
                }),
                testing::HasSubstr("'pay.*' would hide nothing"));
}

TEST(People, GrantedRightsLeaveWhatIsHidden) {
    Space space;
    person_set(space, "ana@x", Texts{"read"}, Texts{"pay"});
    person_grant(space, "Ana@x", Texts{"read", "write"});
    const auto ana = stored_person(space, "ana@x");
    EXPECT_EQ(ana.rights, (std::set<std::string>{"read", "write"}));
    EXPECT_EQ(ana.hidden, Texts{"pay"});
}

TEST(People, ADamagedListCountsAsEmpty) {
    Space space;
    with_writer(space.store, "x", [](db::Connection& db) {
        db.run("INSERT INTO _tavro_people(email, rights, hidden) VALUES('a@x', '[\"read\",7]', 'oops')");
    });
    EXPECT_TRUE(person_touch(space, "a@x", {}).rights.empty());
}

}  // namespace
}  // namespace tavro
