#include <fmt/format.h>
#include <gtest/gtest.h>

#include <re2/re2.h>

#include <algorithm>
#include <random>

#include "base/env.h"
#include "base/text.h"
#include "guard/read.h"
#include "support/policy_space.h"

// A person under a policy gets the answers that they would get without one from a workspace that holds only what the
// policy shows. The statements are made up, so that they meet the plans that nobody thought of. By hand, this plays
// 100000 of them:
//
//   TAVRO_STATEMENTS=100000 build/unit_tests --gtest_filter='SameAnswers*' --gtest_random_seed=7
namespace tavro {
namespace {

using test::error_of;

constexpr std::string_view kTables = R"sql(
CREATE TABLE deals(id INTEGER PRIMARY KEY, town INTEGER, amount INTEGER, code TEXT, name TEXT, secret INTEGER);
CREATE INDEX deals_town ON deals(town);
CREATE INDEX deals_name ON deals(town, name);
CREATE INDEX deals_code ON deals(code, secret);
CREATE INDEX deals_secret ON deals(secret, town);
CREATE TABLE notes(id INTEGER PRIMARY KEY, deal INTEGER, amount INTEGER, code TEXT, name TEXT);
CREATE INDEX notes_deal ON notes(deal, amount);
CREATE TABLE towns(id INTEGER PRIMARY KEY, deal INTEGER, amount INTEGER, code TEXT, name TEXT);
CREATE VIEW large AS SELECT id, deal, abs(amount) AS amount, code, name FROM notes WHERE abs(amount) > 1;
CREATE VIEW placed AS SELECT d.id, t.deal, d.amount, d.code, t.name FROM deals d JOIN towns t ON t.id = d.town;
CREATE VIEW both AS SELECT id, deal, amount, code, name FROM notes UNION ALL SELECT id, deal, amount, code, name FROM towns;
CREATE VIEW totals AS SELECT deal AS id, count(*) AS deal, max(amount) AS amount, min(code) AS code, max(name) AS name
    FROM notes GROUP BY deal HAVING count(*) > 1;
INSERT INTO _tavro_tables(name,kind) VALUES('deals','table'),('notes','table'),('towns','table'),('large','view'),
    ('placed','view'),('both','view'),('totals','view');
INSERT INTO deals SELECT value, value%5, value%7*10, '$.'||(value%4), 'Ada', '' FROM generated WHERE value%3;
INSERT INTO notes SELECT value, value*7%24, value%6, iif(value%5, '$.'||(value%3), NULL), 'Bo' FROM generated WHERE value%4;
INSERT INTO towns SELECT value, value*5%24, value, '$.a', 'Cleo' FROM generated WHERE value<6;
)sql";

// Hardly any expression of the statements fails on a visible row, but most do on these.
constexpr std::string_view kHiddenData = R"sql(
INSERT INTO deals SELECT value, value%5, -9223372036854775808, 'hidden', 'Hidden', 's' FROM generated WHERE value%3=0;
INSERT INTO notes SELECT value, value*7%24, -9223372036854775808, 'hidden', 'Hidden' FROM generated WHERE value%4=0;
UPDATE deals SET secret = id * 5 % 23 + id / 23;
)sql";

// The condition on `secret` holds for every row, whichever side of the OR does.
constexpr std::string_view kPolicy = R"json({"tables": {
"deals": {"rows": "t.code <> 'hidden' AND (t.secret < 12 OR t.town = 2 OR t.secret >= 12)",
    "columns": {"id":"allow","town":"allow","amount":"allow","code":"allow","name":{"mask":"initial"}}},
"notes": {"rows": "EXISTS (SELECT 1 FROM main.badges b WHERE b.id = length(t.name) + 5)",
    "columns": {"id":"allow","deal":"allow","amount":"allow","code":"allow","name":"allow"}},
"towns": {"columns": {"id":"allow","deal":"allow","amount":"allow","code":"allow","name":"allow"}}}})json";

// The same data for whoever is bound by the policies, but the values that they do not see compare otherwise.
constexpr std::string_view kMirrored = R"sql(
UPDATE deals SET secret = 23 - secret;
UPDATE deals SET name = 'A' || (id * 7 % 10) WHERE town NOT IN (2,3) AND name = 'Ada';
)sql";

// Some of the same rows, of which it shows the names.
constexpr std::string_view kSecondPolicy = R"json({"tables": {
"deals": {"rows": "t.town IN (SELECT id - 5 FROM main.badges) AND t.code <> 'hidden'",
    "columns": {"id":"allow","town":"allow","amount":"allow","code":"allow","name":"allow"}}}})json";

constexpr std::string_view kClientPolicy = R"json({"tables": {
"notes": {"columns": {"name":{"mask":"initial"}}}, "towns": {"columns": {"name":{"mask":"initial"}}}}})json";

class Maker {
  public:
    explicit Maker(unsigned seed) : random_(seed) {}

    // A statement whose answer may depend on the order in which the rows arrive.
    std::string orderless() {
        if (chance(25)) return first_rows();
        auto sql = statement();
        RE2::GlobalReplace(&sql, " ORDER BY 1[0-9, DESC]*", " ");
        if (chance(20)) sql = fmt::format("SELECT *, row_number() OVER () FROM ({}) LIMIT {}", sql, 1 + pick(9));
        return sql;
    }

    std::string statement() {
        if (chance(20)) return aimed();
        switch (pick(12)) {
            case 0:
                return fmt::format("WITH w AS {}({}) SELECT count(*), max(w.k), min(v.s) FROM w, w v WHERE w.k = v.k",
                                   one_of({"", "MATERIALIZED ", "NOT MATERIALIZED "}), rows("k", "s"));
            case 1:
                return fmt::format("{} {} {} ORDER BY 1, 2", rows("k", "s"),
                                   one_of({"UNION ALL", "UNION", "EXCEPT", "INTERSECT"}), rows("k", "s"));
            case 2:
                return fmt::format("SELECT k, s FROM ({} UNION ALL {}) WHERE {} ORDER BY 1, 2", rows("k", "s"),
                                   rows("k", "s"), one_of({"k > 3", "abs(k) > 3", "k = s", "s IN (1, 7, 10)"}));
            default:
                return select(2);
        }
    }

  private:
    struct Source {
        std::string alias, table;
    };

    int pick(int below) { return std::uniform_int_distribution(0, below - 1)(random_); }
    bool chance(int percent) { return pick(100) < percent; }
    template <std::size_t N>
    std::string_view one_of(const std::string_view (&items)[N]) {
        return items[pick(N)];
    }

    std::string column(const std::vector<Source>& from, bool number = true) {
        const auto& source = from[pick(static_cast<int>(from.size()))];
        if (!number) return source.alias + (chance(70) ? ".code" : ".name");
        const bool is_deals = source.table == "deals";
        return source.alias + std::string(std::array{".id", ".amount", is_deals ? ".town" : ".deal"}[pick(3)]);
    }

    std::string number(const std::vector<Source>& from) {
        if (fails_ && chance(40)) return fmt::format("abs({} * 0 - 9223372036854775807 - 1)", column(from));
        switch (pick(10)) {
            case 0:
                return std::to_string(pick(30));
            case 1:
                return fmt::format("abs({})", column(from));
            case 2:
                return fmt::format("({} + {})", column(from), pick(5));
            case 3:
                return fmt::format("length({})", column(from, false));
            case 4:
                return fmt::format("iif({0} > 9, {0}, {1})", column(from), column(from));
            default:
                return column(from);
        }
    }

    std::string condition(const std::vector<Source>& from, int depth) {
        switch (pick(depth > 0 ? 17 : 10)) {
            case 0:
                return fmt::format("{} IN ({}, {}, NULL)", column(from), pick(24), pick(24));
            case 1:
                return fmt::format("{} BETWEEN {} AND {}", column(from), pick(9), 9 + pick(30));
            case 2:
                return fmt::format("{} IS{} NULL", column(from, chance(50)), chance(60) ? " NOT" : "");
            case 3:
                return fmt::format("json_extract('{{\"a\":1}}', {}) IS NULL",
                                   column(from, false).substr(0, 2) + "code");
            case 4:
                return fmt::format("{} {} '{}'", column(from, false), one_of({"=", "<", ">=", "<>", "LIKE", "GLOB"}),
                                   one_of({"$.1", "$.a", "A.", "Bo", "Hidden", "%d%", "$*"}));
            case 5:
                return fmt::format("({}, {}) {} ({}, {})", column(from), column(from), one_of({"=", "<", ">="}),
                                   number(from), pick(24));
            case 6:
            case 7:
            case 8:
            case 9:
                return fmt::format("{} {} {}", column(from), one_of({"=", "=", "<", ">=", "<>", "IS"}), number(from));
            case 10:
                return fmt::format("NOT ({})", condition(from, depth - 1));
            case 11:
                return fmt::format("{} IN ({})", column(from), rows("k"));
            case 12:
            case 13: {
                const Source inner = {"y", std::string(one_of({"deals", "notes", "large", "both", "totals"}))};
                auto both = from;
                both.push_back(inner);
                return fmt::format("{}EXISTS (SELECT {} FROM {} y WHERE {} AND {})", one_of({"", "", "NOT "}),
                                   one_of({"1", "*"}), inner.table, condition(both, 0), condition(both, depth - 1));
            }
            case 14: {
                const Source inner = {"q", "notes"};
                auto both = from;
                both.push_back(inner);
                return fmt::format("{} {} (SELECT {}({}) FROM notes q WHERE {})", column(from),
                                   one_of({"=", "<", ">="}), one_of({"max", "min", "count", "avg"}), number({inner}),
                                   condition(both, 0));
            }
            default:
                return fmt::format("({} {} {})", condition(from, depth - 1), one_of({"AND", "AND", "OR"}),
                                   condition(from, depth - 1));
        }
    }

    // Shows which of several rows came first.
    std::string first_rows() {
        const Source one = {"a", std::string(one_of({"deals", "deals", "notes", "placed"}))}, other = {"b", "deals"};
        switch (pick(4)) {
            case 0:
                return fmt::format("SELECT group_concat(k), group_concat(s), s FROM ({})", rows("k", "s"));
            case 1:
                return fmt::format("SELECT {}, a.id, {} FROM {} a WHERE {} GROUP BY 1", column({one}), number({one}),
                                   one.table, condition({one}, 1));
            case 2:
                return fmt::format("SELECT a.id, first_value({}) OVER (PARTITION BY {}) FROM {} a WHERE {}",
                                   column({one}), column({one}), one.table, condition({one}, 1));
            default:
                return fmt::format("SELECT a.id, (SELECT b.id FROM deals b WHERE {} AND {} LIMIT 1) FROM {} a",
                                   condition({one, other}, 0), condition({one, other}, 1), one.table);
        }
    }

    // Asks for one row, and computes what fails only if there is such a row.
    std::string aimed() {
        const Source source = {"a", std::string(one_of({"deals", "notes", "notes", "large"}))};
        const auto aim = fmt::format("FROM {} a WHERE a.id = {}", source.table, pick(24) + 1);
        const auto failing = [&](const auto& make) {
            fails_ = true;
            auto text = make();
            fails_ = false;
            return text;
        };
        switch (pick(4)) {
            case 0: {
                const auto inner = failing([&] { return rows("k", "s"); });
                return fmt::format("WITH w AS {}({}) SELECT a.id {} AND {} {}IN (SELECT w.k FROM w)",
                                   one_of({"", "MATERIALIZED "}), inner, aim, column({source}), one_of({"", "NOT "}));
            }
            case 1:
                return fmt::format(
                    "SELECT j.id {} AND {}",
                    replace_all(aim, " WHERE", " JOIN json_each j ON j.json = '{}' AND j.root = a.code WHERE"),
                    condition({source}, 0));
            default:
                return fmt::format("SELECT a.id {} AND {}", aim, failing([&] { return condition({source}, 2); }));
        }
    }

    // A subquery with one or two columns.
    std::string rows(std::string_view first, std::string_view second = "") {
        const Source source = {"x",
                               std::string(one_of({"deals", "notes", "towns", "large", "placed", "both", "totals"}))};
        const auto more = second.empty() ? "" : fmt::format(", {} AS {}", number({source}), second);
        return fmt::format("SELECT {}{} AS {}{} FROM {} x WHERE {}", chance(20) ? "DISTINCT " : "", column({source}),
                           first, more, source.table, condition({source}, 1));
    }

    std::string table(const Source& source) {
        if (chance(80)) return fmt::format("{} {}", source.table, source.alias);
        return fmt::format("(SELECT {}* FROM {} z WHERE {}) {}", chance(30) ? "DISTINCT " : "", source.table,
                           condition({{"z", source.table}}, 1), source.alias);
    }

    std::string select(int depth) {
        std::vector<Source> from;
        std::string sources;
        for (const auto* alias : {"a", "b", "c"}) {
            if (!from.empty() && !chance(45)) break;
            from.push_back({alias, std::string(one_of({"deals", "notes", "towns", "deals", "notes", "large", "placed",
                                                       "both", "totals"}))});
            if (from.size() == 1) {
                sources = table(from[0]);
                continue;
            }
            const auto link = from.size() == 2 && chance(20) ? "USING(id)" : "ON " + condition(from, 1);
            sources +=
                fmt::format(" {} {} {}", one_of({"JOIN", "JOIN", "LEFT JOIN", "CROSS JOIN", "RIGHT JOIN", "FULL JOIN"}),
                            table(from.back()), link);
        }
        const auto where = chance(70) ? " WHERE " + condition(from, depth) : "";
        if (chance(6)) {
            // Only a visible row's code is a path.
            sources += chance(50) ? fmt::format(" JOIN json_each('{{\"1\":5}}', {}.code) j", from[0].alias)
                                  : fmt::format(" JOIN json_each j ON j.json='[1,2]' AND j.root = '$' AND j.id <> {}",
                                                column(from));
        }
        const auto first = column(from), second = number(from);
        switch (pick(8)) {
            case 0:
                return fmt::format(
                    "SELECT {}, count(*), max({}), sum({}) FROM {}{} GROUP BY 1{} ORDER BY 1", first, second,
                    number(from), sources, where,
                    chance(40) ? fmt::format(" HAVING {} > 3", chance(50) ? first : "max(" + second + ")") : "");
            case 1:
                return fmt::format("SELECT {}({}), count(*) FILTER (WHERE {}) FROM {}{}",
                                   one_of({"max", "min", "count", "sum"}), second, condition(from, 0), sources, where);
            case 2:
                return fmt::format(
                    "SELECT {0}, (SELECT max(abs(v.amount)) FROM notes v WHERE v.deal = {0}) FROM {1}{2} "
                    "ORDER BY 1, 2 LIMIT 20",
                    first, sources, where);
            case 3:
                return fmt::format("SELECT DISTINCT {}, {}, {} FROM {}{} ORDER BY 1, 2, 3", first, second,
                                   column(from, false), sources, where);
            case 4:
                return fmt::format(
                    "SELECT {0}, {1}, rank() OVER (PARTITION BY {2} ORDER BY {0}, {1}) FROM {3}{4} "
                    "ORDER BY 1, 2, 3 LIMIT 50",
                    first, second, column(from), sources, where);
            case 5:
                return fmt::format("SELECT {}.* FROM {}{} ORDER BY 1, 2, 3, 4, 5", from[0].alias, sources, where);
            default:
                return fmt::format("SELECT {}, {}, {} FROM {}{} ORDER BY 1 {}, 2, 3 LIMIT {}", first, second,
                                   column(from, false), sources, where, chance(50) ? "DESC" : "", 5 + pick(50));
        }
    }

    std::mt19937 random_;
    // Whether some expressions fail for every row.
    bool fails_ = false;
};

struct Shown : test::PolicySpace {
    explicit Shown(std::string_view more) {
        with_writer(store, "setup", [&](db::Connection& db) {
            db.batch("CREATE TABLE generated AS SELECT value FROM json_each('[" + numbers() + "]')");
            db.batch(std::string(kTables).append(more));
            db.batch("DROP TABLE generated");
        });
    }
    static std::string numbers() {
        std::vector<std::string> texts;
        for (int i = 1; i <= 24; ++i) texts.push_back(std::to_string(i));
        return join(texts, ",");
    }
    std::string read(const Person& person, const std::string& sql) {
        std::string rows;
        const auto error = error_of([&] {
            rows = json_text(sql_guard_read({store, person}, sql, Json::array(), 5000)["rows"]);
        });
        return error + rows;
    }
};

int statements() { return static_cast<int>(parse_integer(env("TAVRO_STATEMENTS").value_or("600")).value()); }

// The person is in both teams when their address is Bo's.
void bind(Shown& space, const std::vector<Person>& people) {
    for (const auto& person : people) space.join_team("Sales", person.email);
    space.join_team("Support", "bo@example.com");
    space.policy("sales", "team", "Sales", kPolicy);
    space.policy("support", "team", "Support", kSecondPolicy);
    space.policy("chat", "client", "chat", kClientPolicy);
}

TEST(SameAnswers, HoweverHiddenValuesCompare) {
    std::vector<Person> people(4, test::person({"read"}));
    people[1].email = "bo@example.com";
    people[2].client = "chat";
    const std::vector<Person> bound(people.begin(), people.begin() + 3);
    people[3].email = "dora@example.com";
    people[3].hidden = {"deals.secret", "deals.name"};
    Shown stored(kHiddenData), mirrored(std::string(kHiddenData).append(kMirrored));
    for (auto* space : {&stored, &mirrored}) bind(*space, bound);
    const auto seed = static_cast<unsigned>(GTEST_FLAG_GET(random_seed));
    Maker maker(seed);
    for (const auto& person : people) {
        for (int i = 0; i < statements(); ++i) {
            const auto sql = maker.orderless();
            ASSERT_EQ(stored.read(person, sql), mirrored.read(person, sql))
                << sql << "\nfor " << person.email << " with --gtest_random_seed=" << seed;
        }
    }
}

TEST(SameAnswers, WithHiddenDataWithoutItAndWithoutAPolicy) {
    const int count = statements();
    struct Reader {
        Person person;
        // What a workspace without policies must hold for them to see the same.
        std::string_view open;
    };
    std::vector<Reader> readers = {
        {test::person({"read"}), "UPDATE deals SET name='A.';"},
        {test::person({"read"}), "UPDATE deals SET name='A.' WHERE town NOT IN (2,3);"},
        {test::person({"read"}),
         "UPDATE deals SET name='A.'; UPDATE notes SET name='B.'; UPDATE towns SET name='C.';"}};
    readers[1].person.email = "bo@example.com";
    readers[2].person.client = "chat";
    Shown with(kHiddenData), without("");
    for (auto* space : {&with, &without}) {
        bind(*space, {readers[0].person, readers[1].person, readers[2].person});
    }
    const auto seed = static_cast<unsigned>(GTEST_FLAG_GET(random_seed));
    Maker maker(seed);
    int failed = 0;
    for (const auto& [person, changes] : readers) {
        Shown open(std::string(changes) +
                   "DROP INDEX deals_secret; DROP INDEX deals_code; ALTER TABLE deals DROP COLUMN secret;");
        for (int i = 0; i < count; ++i) {
            const auto sql = maker.statement();
            const auto answer = with.read(person, sql), expected = open.read(person, sql);
            ASSERT_EQ(answer, without.read(person, sql)) << sql << "\nwith --gtest_random_seed=" << seed;
            // Whether an expression that fails is computed at all depends on the plan, which is another one here.
            const bool fails = !answer.starts_with("[") || !expected.starts_with("[");
            failed += fails;
            if (!fails) {
                ASSERT_EQ(answer, expected) << sql << "\nwith --gtest_random_seed=" << seed;
            }
        }
    }
    EXPECT_LT(failed, count / 5);
}

}  // namespace
}  // namespace tavro
