/*
 * Builds its rows from constant lists and fixed formulas, so each load gives the same data. A load
 * first asks the catalogue whether the names are free or its own, then makes the tables, fills
 * them, and defines the view, the question and the check that read them. Row ids follow the order
 * of the lists and are the keys of the upserts, so a repeated load meets the same rows again.
 */
#include "console/overview.h"

#include "catalog/rows.h"
#include "catalog/tables.h"
#include "defs/checks.h"
#include "defs/questions.h"
#include "defs/views.h"

namespace tavro {

namespace {

// The description is also what may_load compares: with other words here, a demo table loaded
// before would count as somebody else's.
const TableDefinition kCustomers{.name = "demo_customers",
                                 .columns = {{"id", "integer", "Customer number"},
                                             {"name", "text", "Company name"},
                                             {"country", "text", "ISO country code"}},
                                 .primary_key = {"id"},
                                 .description = "Demo customers (fictional)"};

const TableDefinition kInvoices{.name = "demo_invoices",
                                .columns = {{"id", "integer", ""},
                                            {"customer_id", "integer", "demo_customers.id"},
                                            {"month", "text", "YYYY-MM"},
                                            {"amount", "real", "Amount in EUR"},
                                            {"status", "text", "paid | open | late"}},
                                .primary_key = {"id"},
                                .description = "Demo invoices (fictional)"};

// Adds up invoices of every status. France has customers 1, 2 and 5, whose four months come to
// 2450, 2970 and 4530, so its revenue is 9950.
const ViewRequest kView{.name = "demo_revenue_by_country",
                        .sql =
                            "SELECT c.country AS country, sum(i.amount) AS revenue FROM demo_invoices i "
                            "JOIN demo_customers c ON c.id = i.customer_id GROUP BY c.country",
                        .description = "Revenue by country",
                        .optional_sources = {}};

// Months are compared as text, which works because YYYY-MM sorts by date. The `from_month` given
// here is the first of kMonths, so with it all 24 invoices count.
const QuestionRequest kQuestion{
    .name = "demo_revenue",
    .base =
        "SELECT i.id, c.name AS customer, c.country AS country, i.month AS month, i.amount AS amount, "
        "i.status AS status FROM demo_invoices i JOIN demo_customers c ON c.id = i.customer_id "
        "WHERE i.month >= :from_month",
    .measures = {{"revenue", "sum(amount)"}, {"invoices", "count(*)"}},
    .dimensions = {"country", "month", "status"},
    .params = {{"from_month", "2026-07"}},
    .unit = "EUR",
    .description = "Revenue and the invoices behind it"};

// Finds exactly one row in the demo's data: invoice 16 of customer 4, for 2026-09, with an amount
// of 1030.
const CheckRequest kCheck{.name = "demo_late_invoices",
                          .table = "demo_invoices",
                          .sql = "SELECT id, customer_id, month, amount FROM demo_invoices WHERE status = 'late'",
                          .severity = "warning",
                          .description = "Invoices that are late"};

// The place in this list, counted from 1, becomes the customer's id. Another order would move the
// amounts and statuses to other companies.
constexpr std::pair<const char*, const char*> kCompanies[] = {{"Atelier Brindille", "FR"}, {"Maison Fumerolle", "FR"},
                                                              {"Taller Ventolera", "ES"},  {"Nebelhorn Werke", "DE"},
                                                              {"Comptoir Farfadet", "FR"}, {"Trollvik Verksted", "NO"}};
constexpr const char* kMonths[] = {"2026-07", "2026-08", "2026-09", "2026-10"};

std::vector<Json> customer_rows() {
    std::vector<Json> rows;
    for (const auto& [name, country] : kCompanies)
        rows.push_back({{"id", rows.size() + 1}, {"name", name}, {"country", country}});
    return rows;
}

// `month` is an index into kMonths and counts from 0, while `customer` is an id and counts from 1.
// In 2026-10 customers 2, 4 and 6 have open invoices, and in 2026-09 customer 4 has a late one.
const char* invoice_status(int month, int customer) {
    if (month == 3 && customer % 2 == 0) return "open";
    return month == 2 && customer == 4 ? "late" : "paid";
}

std::vector<Json> invoice_rows() {
    std::vector<Json> rows;
    for (int month = 0; month < std::ssize(kMonths); ++month) {
        for (int customer = 1; customer <= std::ssize(kCompanies); ++customer) {
            // The id works out as 6 * month + customer, so month 2 and customer 4 give 16.
            rows.push_back({{"id", rows.size() + 1},
                            {"customer_id", customer},
                            {"month", kMonths[month]},
                            {"amount", 530.0 + 130 * (customer - 1) + 55 * month},
                            {"status", invoice_status(month, customer)}});
        }
    }
    return rows;
}

// The demo's own objects are known by their descriptions. The check is made last, so it marks a complete demo.
bool may_load(db::Connection& db) {
    // IS NOT also holds for a NULL description, so an object without one counts as foreign. A name
    // that is not in the catalogue at all gives 0 and is free.
    const auto is_foreign = [&](const std::string& catalogue, const auto& object) {
        return db.count("SELECT count(*) FROM " + catalogue + " WHERE name=? AND description IS NOT ?", object.name,
                        object.description) > 0;
    };
    if (is_foreign("_tavro_tables", kCustomers) || is_foreign("_tavro_tables", kInvoices) ||
        is_foreign("_tavro_tables", kView) || is_foreign("_tavro_questions", kQuestion) ||
        is_foreign("_tavro_checks", kCheck))
        return false;
    // A demo without its invoices table or without its check may be loaded again; with both in
    // place it counts as complete.
    return !catalogued_table(db, kInvoices.name) ||
           db.count("SELECT count(*) FROM _tavro_checks WHERE name=?", kCheck.name) == 0;
}

}  // namespace

Json console_demo_data(const Caller& caller) {
    require_manager(caller.person);
    Store& store = caller.store;
    if (!may_load(*store_reader(store))) return {{"seeded", false}, {"note", "the demo data is already there"}};

    // The work runs as a caller of its own with the rights listed here, not with those of the
    // person who asked. Only require_manager above limits who gets this far.
    const auto loader = Caller::unbound(store, {.email = "demo@local.tavro",
                                                .hidden = {},
                                                .client = {},
                                                .rights = {"read", "write", "schema", "destructive"}});
    table_define(loader, kCustomers);
    table_define(loader, kInvoices);
    const auto customers = customer_rows(), invoices = invoice_rows();
    upsert_rows(loader, {.table = kCustomers.name, .rows = customers, .key_columns = {"id"}});
    upsert_rows(loader, {.table = kInvoices.name, .rows = invoices, .key_columns = {"id"}});
    view_define(loader, kView);
    question_define(loader, kQuestion);
    check_define(loader, kCheck);
    // The pointer and the 1 form a list of one name, so just the demo's check is run, after its
    // rows are in place.
    check_run(loader, {&kCheck.name, 1});
    return {{"seeded", true},
            {"tables", Json::array({kCustomers.name, kInvoices.name})},
            {"view", kView.name},
            {"question", kQuestion.name},
            {"check", kCheck.name}};
}

}  // namespace tavro
