#include "console/overview.h"

#include <gtest/gtest.h>

#include "support/space.h"

namespace tavro::test {
namespace {

TEST(Activity, LeadsBackToTheFirstEntryAndFindsWhoDidWhatToWhich) {
    Space space;
    const auto admin = Caller::administrator(space);
    record_audit(space, "ana@x.org", "table_upsert", "ok", "open_invoices");
    for (int i = 0; i < 65; ++i) record_audit(space, "bo@x.org", "sql_execute", "ok", "UPDATE fees SET amount=?");

    std::vector<std::size_t> pages;
    Json page;
    do {
        const auto last = pages.empty() ? Json() : page["audit"].elements().back()["id"];
        page = activity(admin, {.before = last.is_null() ? std::nullopt : std::optional<std::int64_t>(last)});
        pages.push_back(page["audit"].size());
    } while (page["has_more"] == true);
    EXPECT_EQ(pages, (std::vector<std::size_t>{30, 30, 6}));

    for (const auto* search : {"INVOICES", "Open Invoices", "ana@", "table_up"}) {
        const auto found = activity(admin, {.search = search});
        ASSERT_EQ(found["audit"].size(), 1U) << search;
        EXPECT_EQ(found["audit"][0]["actor"], "ana@x.org");
    }
    space.execute("UPDATE _tavro_audit SET at='2025-12-25 23:59:59' WHERE actor='ana@x.org'");
    for (const auto& [from, found] : {std::pair("2025-12-25 00:00:00", 1U), {"2025-12-26 00:00:00", 0U}})
        EXPECT_EQ(activity(admin, {.from = from, .until = "2025-12-26 00:00:00"})["audit"].size(), found);
    for (const auto* name : {"admin", "administrator"}) record_audit(space, name, "team_set", "ok", "Sales");
    const auto decisions = activity(admin, {.search = "administrator"})["audit"];
    ASSERT_EQ(decisions.size(), 2U);
    for (const auto& decision : decisions) EXPECT_EQ(decision["actor"], "administrator");
    const Person bo{.email = "bo@x.org", .hidden = {"salaries"}, .client = {}, .rights = {"read"}};
    EXPECT_EQ(activity({space, bo}, {.search = "ana@"})["audit"].size(), 0U) << "old entries may quote values";
}

}  // namespace
}  // namespace tavro::test
