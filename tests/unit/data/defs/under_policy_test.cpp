#include <gmock/gmock.h>

#include "defs/checks.h"
#include "defs/question_runs.h"
#include "defs/views.h"
#include "guard/read.h"
#include "support/curious_queries.h"
#include "support/policy_space.h"

namespace tavro {
namespace {

using test::error_of;
using testing::HasSubstr;

// Everybody may define and ask the same things; each gets the answer over what they see.
class DefinitionsUnderPolicy : public testing::Test {
  protected:
    DefinitionsUnderPolicy() {
        space.policy("sales", "team", "Sales", test::kSalesPolicy);
        space.join_team("Sales", ana.email);
        boss.email = "boss@example.com";
    }

    test::PolicySpace space;
    const Person ana = test::full_person();
    Person boss = test::full_person();
};

TEST_F(DefinitionsUnderPolicy, ViewsShowTheirAuthorNoHiddenColumn) {
    const auto view = view_define({space, ana}, {.name = "everybody", .sql = "SELECT * FROM people"});
    EXPECT_EQ(json_text(view["columns"]), R"(["id","name","email"])");
    const auto rows = [&](const Person& reader) {
        return sql_guard_read({space, reader}, "SELECT * FROM everybody", Json::array(), 10)["rows"];
    };
    EXPECT_EQ(json_text(rows(ana)), R"([[1,"Ada Byron","ad@…"],[3,"Cleo Diaz","cl@…"]])");
    EXPECT_EQ(rows(boss).size(), 3u);
    EXPECT_THAT(error_of([&] {
                    view_define({space, ana}, {.name = "pay", .sql = "SELECT salary FROM people"});
                }),
                HasSubstr("no such column: salary"));
}

TEST_F(DefinitionsUnderPolicy, ChecksAndQuestionsCountWhatIsSeen) {
    check_define({space, boss}, {.name = "any", .sql = "SELECT * FROM people"});
    check_define({space, boss}, {.name = "paid", .sql = "SELECT * FROM salaries"});
    const auto checks = check_run({space, ana}, {})["checks"];
    ASSERT_EQ(checks.size(), 1u) << "the other reads a hidden table";
    EXPECT_EQ(checks[0]["violations"], 2);
    EXPECT_EQ(json_text(checks[0]["sample"]["rows"][0]), R"([1,"Ada Byron","ad@…"])");

    question_define({space, boss},
                    {.name = "sold", .base = "SELECT * FROM orders", .measures = {{"total", "sum(total)"}}});
    const auto sold = [&](const Person& person) {
        return json_text(question_run({space, person}, {.name = "sold", .record = true})["values"]);
    };
    EXPECT_EQ(sold(boss), R"({"rows_in_base":4,"total":809})");
    EXPECT_EQ(sold(ana), R"({"rows_in_base":3,"total":600})");
    EXPECT_EQ(question_history({space, ana}, "sold", 10)["points"].size(), 1u);
    for (const char* measure : {"sum(note)", "(SELECT sum(salary) FROM main.people)"}) {
        EXPECT_NE(error_of([&] {
                      question_define({space, ana},
                                      {.name = "x", .base = "SELECT * FROM orders", .measures = {{"m", measure}}});
                  }),
                  "")
            << measure;
    }
}

}  // namespace
}  // namespace tavro
