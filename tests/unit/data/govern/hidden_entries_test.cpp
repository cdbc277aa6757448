/*
 * Checks that entries of a hidden list which match no table, view or column are reported, each
 * with the closest existing name or null. An entry that matches gives no report.
 */
#include "govern/hidden_entries.h"

#include <gtest/gtest.h>

#include "catalog/tables.h"
#include "defs/views.h"
#include "support/space.h"

namespace tavro::test {
namespace {

TEST(HiddenEntries, ThatNameNothingComeWithTheNameThatWasMeant) {
    Space space;
    const Person person = full_person();
    const Caller caller(space, person);
    table_define(caller, {"salaries", {{"id", "integer", ""}, {"amount", "integer", ""}}, {"id"}, ""});
    table_define(caller, {"customers", {{"id", "integer", ""}, {"email", "text", ""}}, {"id"}, ""});
    view_define(caller, {"best_customers", "SELECT id, email FROM customers", "", false, {}});

    // Case does not matter, and columns of views count as known. The prefix main. and the suffix
    // .* are not part of an entry, so the plain name is suggested. Nothing is near budgets, and
    // customers.amount gets null because amount belongs to another table.
    const std::pair<const char*, const char*> cases[] = {
        {"salaries", "{}"},
        {"Customers.EMAIL", "{}"},
        {"best_customers.email", "{}"},
        {"salaris", R"({"salaris":"salaries"})"},
        {"customers.emial", R"({"customers.emial":"customers.email"})"},
        {"custommers.email", R"({"custommers.email":"customers.email"})"},
        {"main.salaries", R"({"main.salaries":"salaries"})"},
        {"main.customers.emial", R"({"main.customers.emial":"customers.email"})"},
        {"salaries.*", R"({"salaries.*":"salaries"})"},
        {"budgets", R"({"budgets":null})"},
        {"customers.amount", R"({"customers.amount":null})"},
    };
    for (const auto& [entry, unknown] : cases)
        EXPECT_EQ(json_text(unknown_hidden_entries(space, {entry})), unknown) << entry;
}

}  // namespace
}  // namespace tavro::test
