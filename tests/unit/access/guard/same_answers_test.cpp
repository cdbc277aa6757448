#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "base/text.h"
#include "guard/read.h"
#include "support/policy_space.h"

// A person under a policy gets the answers that they would get without one from a workspace that holds only what the
// policy shows. The statements are made up, so that they meet the plans that nobody thought of.
namespace tavro {
namespace {

using test::error_of;

constexpr std::string_view kTables = R"sql(
CREATE TABLE deals(id INTEGER PRIMARY KEY, town INTEGER, amount INTEGER, code TEXT, name TEXT);
CREATE INDEX deals_town ON deals(town);
CREATE TABLE notes(id INTEGER PRIMARY KEY, deal INTEGER, amount INTEGER, code TEXT, name TEXT);
CREATE INDEX notes_deal ON notes(deal, amount);
CREATE TABLE towns(id INTEGER PRIMARY KEY, deal INTEGER, amount INTEGER, code TEXT, name TEXT);
INSERT INTO _tavro_tables(name,kind) VALUES('deals','table'),('notes','table'),('towns','table');
INSERT INTO deals SELECT value, value%5, value%7*10, '$.'||(value%4), 'Ada' FROM generated WHERE value%3;
INSERT INTO notes SELECT value, value*7%24, value%6, iif(value%5, '$.'||(value%3), NULL), 'Bo' FROM generated WHERE value%4;
INSERT INTO towns SELECT value, value*5%24, value, '$.a', 'Cleo' FROM generated WHERE value<6;
)sql";

// No expression of the statements fails on a visible row, but most do on these.
constexpr std::string_view kHiddenRows = R"sql(
INSERT INTO deals SELECT value, value%5, -9223372036854775808, 'hidden', 'Hidden' FROM generated WHERE value%3=0;
INSERT INTO notes SELECT value, value*7%24, -9223372036854775808, 'hidden', 'Hidden' FROM generated WHERE value%4=0;
)sql";

constexpr std::string_view kPolicy = R"json({"tables": {
"deals": {"rows": "t.code <> 'hidden'",
    "columns": {"id":"allow","town":"allow","amount":"allow","code":"allow","name":{"mask":"initial"}}},
"notes": {"rows": "EXISTS (SELECT 1 FROM main.badges b WHERE b.id = length(t.name) + 5)",
    "columns": {"id":"allow","deal":"allow","amount":"allow","code":"allow","name":"allow"}},
"towns": {"columns": {"id":"allow","deal":"allow","amount":"allow","code":"allow","name":"allow"}}}})json";

class Maker {
  public:
    explicit Maker(unsigned seed) : random_(seed) {}

    std::string statement() { return select(2); }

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
        switch (pick(8)) {
            case 0:
                return std::to_string(pick(30));
            case 1:
                return fmt::format("abs({})", column(from));
            case 2:
                return fmt::format("({} + {})", column(from), pick(5));
            case 3:
                return fmt::format("length({})", column(from, false));
            default:
                return column(from);
        }
    }

    std::string condition(const std::vector<Source>& from, int depth) {
        switch (pick(depth > 0 ? 14 : 9)) {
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
                return fmt::format("{} {} '{}'", column(from, false), one_of({"=", "<", ">=", "<>"}),
                                   one_of({"$.1", "$.a", "A.", "Bo", "Hidden"}));
            case 5:
            case 6:
            case 7:
            case 8:
                return fmt::format("{} {} {}", column(from), one_of({"=", "=", "<", ">=", "<>", "IS"}), number(from));
            case 9:
                return fmt::format("NOT ({})", condition(from, depth - 1));
            case 10: {
                const Source inner = {"x", std::string(one_of({"deals", "notes"}))};
                return fmt::format("{} IN (SELECT {} FROM {} x WHERE {})", column(from), column({inner}), inner.table,
                                   condition({inner}, 0));
            }
            case 11: {
                auto both = from;
                both.push_back({"y", "notes"});
                return fmt::format("EXISTS (SELECT 1 FROM notes y WHERE {})", condition(both, depth - 1));
            }
            default:
                return fmt::format("({} {} {})", condition(from, depth - 1), one_of({"AND", "AND", "OR"}),
                                   condition(from, depth - 1));
        }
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
            from.push_back({alias, std::string(one_of({"deals", "notes", "towns"}))});
            if (from.size() == 1) {
                sources = table(from[0]);
                continue;
            }
            sources += fmt::format(" {} {} ON {}",
                                   one_of({"JOIN", "JOIN", "LEFT JOIN", "CROSS JOIN", "RIGHT JOIN", "FULL JOIN"}),
                                   table(from.back()), condition(from, 1));
        }
        const auto where = chance(70) ? " WHERE " + condition(from, depth) : "";
        const auto first = column(from), second = number(from);
        switch (pick(6)) {
            case 0:
                return fmt::format(
                    "SELECT {}, count(*), max({}), sum({}) FROM {}{} GROUP BY 1{} ORDER BY 1", first, second,
                    number(from), sources, where,
                    chance(40) ? fmt::format(" HAVING {} > 3", chance(50) ? first : "max(" + second + ")") : "");
            case 1:
                return fmt::format("SELECT {}({}), count(*) FROM {}{}", one_of({"max", "min", "count", "sum"}), second,
                                   sources, where);
            case 2:
                return fmt::format(
                    "SELECT {0}, (SELECT max(abs(v.amount)) FROM notes v WHERE v.deal = {0}) FROM {1}{2} "
                    "ORDER BY 1, 2 LIMIT 20",
                    first, sources, where);
            case 3:
                return fmt::format("SELECT DISTINCT {}, {}, {} FROM {}{} ORDER BY 1, 2, 3", first, second,
                                   column(from, false), sources, where);
            default:
                return fmt::format("SELECT {}, {}, {} FROM {}{} ORDER BY 1 {}, 2, 3 LIMIT {}", first, second,
                                   column(from, false), sources, where, chance(50) ? "DESC" : "", 5 + pick(50));
        }
    }

    std::mt19937 random_;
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

TEST(SameAnswers, WithHiddenRowsWithoutThemAndWithoutAPolicy) {
    constexpr int kStatements = 3000;
    const auto person = test::person({"read"});
    Shown with(kHiddenRows), without(""), open("UPDATE deals SET name='A.'");
    for (auto* space : {&with, &without}) {
        space->join_team("Sales", person.email);
        space->policy("sales", "team", "Sales", std::string(kPolicy));
    }
    const auto seed = static_cast<unsigned>(GTEST_FLAG_GET(random_seed));
    Maker maker(seed);
    int failed = 0;
    for (int i = 0; i < kStatements; ++i) {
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
    EXPECT_LT(failed, kStatements / 100);
}

}  // namespace
}  // namespace tavro
