/*
 * Compares the announcement that team_preview makes with two real reads, one before and one after
 * the change. Each of 150 rounds gives four teams random policies and one person random
 * memberships, then moves that person into or out of one team. read_as collects what a caller gets
 * of the table people, and falsehood checks every statement of the preview against both reads and
 * against the stored rows. The order within a round matters: first the read, then the preview,
 * then the change, then the second read.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "base/text.h"
#include "govern/teams.h"
#include "guard/read.h"
#include "support/policy_space.h"

// What the question before a change of a team says, beside what the person then really reads. The policies are made up,
// so that they meet the combinations that nobody thought of.
namespace tavro {
namespace {

using Ids = std::set<std::int64_t>;

constexpr const char* kTeams[] = {"A", "B", "C", "D"};
constexpr const char* kColumns[] = {"name", "email"};
// An empty entry means no condition, so all rows. One condition depends on who reads.
constexpr const char* kRows[] = {"", "region='north'", "region='south'", "id=1", "email=$person.email", "id IN (1,3)"};
// An empty entry leaves the column out of the allow-list. "allow" stands here twice, so it is
// drawn two times in five and each mask once.
constexpr const char* kRules[] = {"", "\"allow\"", "\"allow\"", R"({"mask":"initial"})", R"({"mask":"redact_known"})"};

// What somebody reads of the people.
struct Read {
    // True as soon as one of the three columns could be read, even if no row came back.
    bool sees = false;
    Ids ids;
    std::map<std::string, std::map<std::int64_t, std::string>> values;  // by column and id; without NULL

    // The rows that show the stored value of a column.
    Ids in_full(const std::string& column, const Read& stored) const {
        // Compares values and not rules, so a mask that leaves a value as it was counts as full. A
        // value that is shown must have a stored one under the same id, or at() throws.
        Ids rows;
        if (const auto shown = values.find(column); shown != values.end())
            for (const auto& [id, value] : shown->second)
                if (value == stored.values.at(column).at(id)) rows.insert(id);
        return rows;
    }
};

// std::ranges::includes needs sorted input, which a std::set gives. Equal sets are within each
// other, and the empty set is within any.
bool within(const Ids& some, const Ids& all) { return std::ranges::includes(all, some); }

struct SightChangesTest : testing::Test {
    test::PolicySpace space;
    // Must stand before 'random', as members are initialized in the order of their declaration.
    // The same seed makes the same rounds again, which is why a failure prints it.
    const unsigned seed = static_cast<unsigned>(GTEST_FLAG_GET(random_seed));
    std::mt19937 random{seed};

    template <std::size_t N>
    std::string any_of(const char* const (&list)[N]) {
        return list[random() % N];
    }

    std::string made_up_policy() {
        // One policy in six does not name people at all, so that joining or leaving can open or
        // close the table.
        if (random() % 6 == 0) return R"({"tables":{"badges":{"columns":{"id":"allow"}}}})";
        // The id is allowed in each policy for people, because the reads are matched row by row
        // through it.
        std::string columns = R"("id":"allow")";
        for (const auto* column : kColumns)
            if (const auto rule = any_of(kRules); !rule.empty()) columns += fmt::format(R"(,"{}":{})", column, rule);
        const auto rows = any_of(kRows);
        // Doubled braces are literal ones. With the condition id=1 and the name allowed this gives
        // {"tables":{"people":{"rows":"id=1","columns":{"id":"allow","name":"allow"}}}}.
        return fmt::format(R"({{"tables":{{"people":{{{}"columns":{{{}}}}}}}}})",
                           rows.empty() ? "" : fmt::format(R"("rows":"{}",)", rows), columns);
    }

    static Read read_as(const Caller& caller) {
        Read read;
        // One query for each column: a refused column fails its whole query and would take the
        // others with it.
        for (const std::string column : {"id", "name", "email"}) {
            try {
                const auto answer = sql_guard_read(caller, "SELECT id, " + column + " FROM people", {}, 100);
                // Makes the entry even when no row follows. So values.contains(column) tells
                // whether the column can be read, and a NULL is an id without a value.
                auto& values = read.values[column];
                read.sees = true;
                for (const auto& row : answer["rows"]) {
                    const auto id = row[0].get<std::int64_t>();
                    read.ids.insert(id);
                    if (!row[1].is_null()) values[id] = json_text(row[1]);
                }
            } catch (const Error&) {
                // They do not see the column.
            }
        }
        return read;
    }
};

// Whether the rows that are read both times show the same in a column.
bool shows_the_same(const std::string& column, const Read& before, const Read& after) {
    if (before.values.contains(column) != after.values.contains(column)) return false;
    if (!before.values.contains(column)) return true;
    // A NULL becomes "". It cannot be taken for an empty text, whose JSON form has two quotation
    // marks.
    const auto value = [&](const Read& read, std::int64_t id) {
        const auto found = read.values.at(column).find(id);
        return found == read.values.at(column).end() ? "" : found->second;
    };
    // Rows that were read just once are passed over here; the checks of 'rows' answer for them.
    return std::ranges::all_of(
        before.ids, [&](std::int64_t id) { return !after.ids.contains(id) || value(before, id) == value(after, id); });
}

// Gives what is false of it, or "".
std::string falsehood(const Json& sight, const Read& before, const Read& after, const Read& stored) {
    const auto names_people = [&](const char* list) {
        return std::ranges::any_of(sight[list], [](const Json& table) { return table == "people"; });
    };
    if (names_people("opens") != (!before.sees && after.sees)) return "opens";
    if (names_people("closes") != (before.sees && !after.sees)) return "closes";
    // A table that opens or closes is told by that alone. Rows and columns are compared when it is
    // seen both times.
    if (!before.sees || !after.sees) return {};

    Json rows, columns = Json::array();
    for (const auto& change : sight["changes"]) {
        if (change["table"] != "people") continue;
        rows = change["rows"];
        columns = change["columns"];
    }
    // Null stands for the same rows, whether the change says so or the table is in no change.
    if (rows.is_null() && before.ids != after.ids) return "other rows";
    if (!rows.is_null()) {
        const bool grow = rows["grow"] == true;
        // The smaller set must lie within the larger one: the rows before in those after when they
        // grow, the other way round when they shrink.
        if (!within(grow ? before.ids : after.ids, grow ? after.ids : before.ids)) return "grow";
        // 'every' speaks of the larger side, which then holds all stored rows.
        if (rows["every"] == true && (grow ? after : before).ids != stored.ids) return "every";
        // One person moves, so both counts must be numbers; a null fails here.
        if (rows["before"] != before.ids.size() || rows["after"] != after.ids.size()) return "count";
    }
    for (const std::string column : kColumns) {
        const Json* change = nullptr;
        for (const auto& same : columns)
            if (std::ranges::any_of(same["names"], [&](const Json& name) { return name == column; })) change = &same;
        const auto is_shown = [&](const char* time, const Read& read) {
            // "" says that the column cannot be read, "full" that each row read shows its stored
            // value, "masked" that none does. Any other word is held only to the column being
            // readable.
            const auto& shown = (*change)[time];
            const auto in_full = read.in_full(column, stored);
            return read.values.contains(column) == (shown != "") && (shown != "full" || in_full == read.ids) &&
                   (shown != "masked" || in_full.empty());
        };
        if (change && !(is_shown("before", before) && is_shown("after", after))) return json_text(*change);
        // Silence is a statement too: a column that is not mentioned must look the same in the
        // rows read both times.
        if (!change && !shows_the_same(column, before, after)) return "nothing is said of " + column;
    }
    return {};
}

TEST_F(SightChangesTest, AreWhatThePersonThenReads) {
    using Names = std::vector<std::string>;
    const auto admin = Caller::administrator(space);
    const std::string email = "ada@example.com";
    const auto stored = read_as(admin);
    // Loads the person anew for each read, so that the memberships of that moment count.
    const auto read = [&] { return read_as({space, stored_person(space, email)}); };
    for (const auto* team : kTeams) team_set(admin, {team, "", {}});
    for (int round = 0; round < 150; ++round) {
        const bool hides = random() % 3 == 0;
        // In about one round of three the person's own rights hide people.email, whatever the
        // policies allow.
        person_set(space, email, Names{"read"}, hides ? Names{"people.email"} : Names());
        std::string story = hides ? "without people.email\n" : "";
        Names teams;
        for (const std::string team : kTeams) {
            const auto policy = made_up_policy();
            space.policy("of " + team, "team", team, policy);
            const bool closed = random() % 8 == 0, joins = random() % 2 == 0;
            if (closed) space.execute("UPDATE _tavro_policies SET broken=2 WHERE principal='" + team + "'");
            // Sets the membership either way, so nothing is left over from the round before.
            team_change(admin, team, {{email, joins}});
            if (joins) teams.push_back(team);
            story += fmt::format("{}{}{}: {}\n", team, joins ? ", with them" : "", closed ? ", closed" : "", policy);
        }
        const auto team = any_of(kTeams);
        // Turns the membership round, so that the change is a real one each time.
        const bool joins = !contains(teams, team);
        const auto before = read();
        const auto sights = team_preview(admin, team, {{email, joins}}, {"read"})["sights"];
        team_change(admin, team, {{email, joins}});
        // An empty answer says that nothing changes. It is checked as a sight with three empty
        // lists, not skipped.
        const Json same = {{"opens", Json::array()}, {"closes", Json::array()}, {"changes", Json::array()}};
        ASSERT_EQ(falsehood(sights.empty() ? same : sights[0], before, read(), stored), "")
            << story << (joins ? "joins " : "leaves ") << team << "\n"
            << json_text(sights) << "\nwith --gtest_random_seed=" << seed;
    }
}

}  // namespace
}  // namespace tavro
