#include "govern/teams.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "support/space.h"

namespace tavro {
namespace {

using test::error_of;

struct Teams : testing::Test {
    test::Space space;
    const Person governor = test::person({"govern"});

    std::string members(const std::string& team) {
        const auto list = team_list({space, governor});
        for (const auto& entry : list["teams"])
            if (entry["team"] == team) return json_text(entry["members"]);
        return "no team";
    }
};

TEST_F(Teams, ReplaceTheirMembersWhole) {
    EXPECT_EQ(
        json_text(team_set(space, {"Field Sales", "", {" Bo@X.org ", "bo@x.org", "nobody", "ana@x.org"}}, "admin")),
        R"({"team":"Field Sales","members":["ana@x.org","bo@x.org"]})");
    team_set(space, {"Field Sales", "on the road", {"cleo@x.org"}}, "admin");
    EXPECT_EQ(members("Field Sales"), R"(["cleo@x.org"])");
    EXPECT_EQ(team_delete(space, "Field Sales", "admin")["removed"], 1);
    EXPECT_EQ(team_delete(space, "Field Sales", "admin")["removed"], 0);
    EXPECT_EQ(store_reader(space.store)->count("SELECT count(*) FROM _tavro_team_members"), 0);
    EXPECT_NE(error_of([&] { team_list({space, test::person({"read"})}); }), "");
}

TEST_F(Teams, RefuseNamesThatPoliciesCannotTellApart) {
    for (const auto* name : {"", "a/b", "é", "1234567890123456789012345678901234567890123456789012345678901"})
        EXPECT_EQ(error_of([&] {
                      team_set(space, {name, "", {}}, "admin");
                  }),
                  "a team name is letters, digits, space, - _ . (60 characters at most)")
            << name;
    team_set(space, {"Sales", "", {"ana@x.org"}}, "admin");
    EXPECT_NE(error_of([&] { team_set(space, {"sales", "", {}}, "admin"); }), "");
    EXPECT_NE(error_of([&] { team_set_linked(space, {"SALES", "", {}}, TeamLink{"google", "g1"}); }), "");
    EXPECT_EQ(teams_with_sources(space)["teams"].size(), 1u);
}

TEST_F(Teams, FollowTheGroupTheyAreLinkedTo) {
    const std::string refusal =
        "team 'Sales' is linked to Google group sales@x.org: change the group in Google, or unlink the team";
    team_set_linked(space, {"Sales", "", {"ana@x.org"}}, TeamLink{"google", "sales@x.org"});
    EXPECT_EQ(error_of([&] { team_set(space, {"Sales", "", {}}, "admin"); }), refusal);
    EXPECT_EQ(error_of([&] { team_delete(space, "Sales", "admin"); }), refusal);
    EXPECT_EQ(members("Sales"), R"(["ana@x.org"])");
    team_set_linked(space, {"Sales", "", {"bo@x.org"}}, std::nullopt);
    team_set(space, {"Sales", "", {}}, "admin");
    EXPECT_EQ(json_text(teams_with_sources(space)), R"({"teams":[{"name":"Sales","source":null,"source_ref":null}]})");
    team_set_linked(space, {"Sales", "", {}}, TeamLink{"google", ""});
    EXPECT_EQ(team_delete_linked(space, "Sales")["removed"], 1);
}

}  // namespace
}  // namespace tavro
