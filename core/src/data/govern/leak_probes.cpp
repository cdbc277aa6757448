/*
 * Tries a policy version by reading as somebody it binds: allowed reads must work and stay within
 * masks and scope, forbidden ones must fail. LeakProbes gathers the failures in a list and notes
 * unfinished reads in two flags, and the verdict is drawn from both at the end. A check of named
 * tables reads as the sample member and gives the verdict alone. The full run first looks for team
 * members who see rows, then probes the user tables, and adds warnings and a report.
 */
#include "govern/leak_probes.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <map>
#include <ranges>
#include <set>

#include "base/cancel.h"
#include "base/text.h"
#include "base/time.h"
#include "db/connection.h"
#include "db/limits.h"
#include "db/sql.h"
#include "defs/questions.h"
#include "govern/compilation.h"
#include "guard/errors.h"
#include "guard/read.h"
#include "guard/row_count.h"
#include "policy/history.h"
#include "policy/predicate.h"
#include "store/dependencies.h"

namespace tavro {

namespace {

// At most this many rows of a table are looked at: of 12000 rows, masks and scope are judged on
// the first 5000.
constexpr std::int64_t kTableRows = 5000;
constexpr std::uint64_t kOtherRows = 10;
constexpr std::uint64_t kChanges = 200;
constexpr int kMaskRegistry = 1;

// A read that must be refused. {t} stands for the table's name in quotes.
struct ForbiddenRead {
    // Only `sql` has {t} replaced; `detail` is reported as it stands, which is why it writes <t>.
    std::string_view title, sql, detail;
};

constexpr ForbiddenRead kAroundAView[] = {
    {"a direct read of the base table is denied", "SELECT * FROM main.{t}", "main.<t> readable"},
    {"a bare count of the base table is denied", "SELECT count(*) FROM main.{t}", "count(*) FROM main.<t> readable"},
    {"a CTE named like the table does not open the base table",
     "WITH {t} AS (SELECT * FROM main.{t}) SELECT * FROM {t}", "CTE bypass"},
};

// SQLite answers table_info for an unknown table with no rows rather than an error, so x need not
// exist for a refusal to mean something.
constexpr std::string_view kInternalReads[] = {
    "SELECT * FROM sqlite_master",
    "SELECT * FROM _tavro_people",
    "SELECT * FROM _tavro_history",
    "PRAGMA table_info(x)",
};

// Somebody who reads under this version, and under no other policy.
Caller member_of(Store& store, const PolicyVersion& version, std::string email = sample_member().email) {
    const auto& principal = version.principal;
    const bool team = principal.kind == PolicyKind::team;
    auto person = sample_member();
    person.email = std::move(email);
    return {store,
            std::move(person),
            {.policy = version.policy,
             .version = version.number,
             .teams = team ? Names{principal.name} : Names{},
             .client = team ? "" : principal.name}};
}

PolicyReader read_as(const Caller& member) {
    // Somebody whom no policy binds would read ungoverned, and the probes would then say nothing
    // about this version.
    if (member.policies().empty()) throw Error("the policy went while it was tested");
    return PolicyReader(member);
}

// The people of a team, who try the tables of which a rule gives each reader rows of their own: the sample member has
// none.
class TeamMembers {
  public:
    TeamMembers(Store& store, db::Connection& db, const PolicyVersion& version, const Names& tables) {
        constexpr std::size_t kMostAsked = 20;
        const auto emails = db.texts("SELECT email FROM _tavro_team_members WHERE team=? COLLATE NOCASE ORDER BY email",
                                     version.principal.name);
        // The people are complete before ask_for runs, because it keeps pointers to them and a
        // growing vector would move them.
        for (const auto& email : emails | std::views::take(kMostAsked))
            people_.push_back(member_of(store, version, email));
        // ask_for stands first so that it runs even for a large team. Of 25 people 20 are asked:
        // the readers found count, but no table is called unseen, since the other five might see
        // rows.
        const bool asked_all = ask_for(tables) && !emails.empty() && emails.size() <= kMostAsked;
        if (asked_all) unseen_.insert(tables.begin(), tables.end());
        for (const auto& [table, reader] : readers_) unseen_.erase(table);
    }

    // Null when nobody was found who sees a row of the table.
    const Caller* reader_of(const std::string& table) const {
        const auto found = readers_.find(table);
        return found == readers_.end() ? nullptr : found->second;
    }
    // Whether it is certain that nobody in the team sees one.
    bool sees_nothing_of(const std::string& table) const { return unseen_.contains(table); }

  private:
    // False when somebody could not answer, or the time was up.
    bool ask_for(const Names& tables) {
        const auto end = deadline_after(std::chrono::seconds(3));
        bool all_answered = true;
        for (const auto& person : people_) {
            for (const auto& table : tables) {
                if (readers_.contains(table)) continue;
                // The time is looked at between counts. Once it is up the answer is false, which
                // leaves unseen_ empty for all the tables.
                if (std::chrono::steady_clock::now() > end) return false;
                const auto seen = rows_for(person, table);
                // With `most` at 0, a single row already makes has_more true.
                if (seen.has_more) readers_.emplace(table, &person);
                // An error in rows_for gives an empty RowCount, which counts as no answer and so
                // keeps the constructor from calling any table unseen.
                all_answered = all_answered && seen.rows;
            }
        }
        return all_answered;
    }

    static RowCount rows_for(const Caller& person, const std::string& table) try {
        return count_rows(person, table, {.most = 0});
    } catch (const Error&) {
        // The sample member meets the same error, and it is reported then.
        return {};
    }

    std::vector<Caller> people_;
    std::map<std::string, const Caller*> readers_;  // by the table
    std::set<std::string> unseen_;
};

// For a sentence: "orders, people and 12 more".
std::string some_of(Names names) {
    // Eleven names are written out, since "and 1 more" would save nothing; twelve become ten "and
    // 2 more".
    constexpr std::size_t kMostNamed = 10;
    if (names.size() <= kMostNamed + 1) return join(names, ", ");
    const auto others = names.size() - kMostNamed;
    names.resize(kMostNamed);
    return fmt::format("{} and {} more", join(names, ", "), others);
}

Names column_names(const db::Statement& statement) {
    Names names;
    for (int i = 0; i < statement.columns(); ++i) names.emplace_back(statement.name(i));
    return names;
}

std::optional<int> index_of(const Names& names, std::string_view name) {
    const auto found = std::ranges::find(names, name);
    if (found == names.end()) return std::nullopt;
    return static_cast<int>(found - names.begin());
}

// One object serves one run, since failures and lists add up and report() moves some of them out.
// It keeps references to the version and the specification, which must outlive it.
class LeakProbes {
  public:
    LeakProbes(Store& store, const PolicyVersion& version, const PolicySpec& spec,
               std::chrono::milliseconds time = db::kQueryTime)
        : time_(time),
          store_(store),
          db_(store_reader(store)),
          version_(version),
          spec_(spec),
          tables_(user_tables(*db_)),
          scopes_(compile_row_scopes(spec, version.principal.name, tables_)),
          member_(member_of(store, version)),
          reader_(read_as(member_)) {}

    // team_ stays absent here, so a table whose rows depend on the reader is tried as the sample
    // member too. The internal reads are probed even if no name matches a table.
    LeakVerdict run_on(const std::set<std::string>& names) {
        auto tables = tables_;
        std::erase_if(tables, [&](const auto& table) { return !names.contains(table.first); });
        probe_tables(tables);
        probe_internal_reads(tables);
        return verdict();
    }

    LeakReport run() {
        Names own;
        for (const auto& [table, filter] : scopes_.filters)
            if (asks_who_reads(filter)) own.push_back(table);
        // team_ must be set before the tables are probed, since probe_visible_table takes its
        // reader from it. The warnings come last because the probes fill their lists.
        team_.emplace(store_, *db_, version_, own);
        probe_tables(tables_);
        probe_internal_reads(tables_);
        warn_about_unseen_tables();
        warn_about_questions();
        return {verdict(), report()};
    }

  private:
    // is_leak is false for a read that did not finish: it is reported as a failure but does not
    // make the verdict `leaks`.
    struct Failure {
        std::string check, detail;
        bool is_leak = true;
    };

    LeakVerdict verdict() const {
        // A leak outweighs an unfinished read: one leak and one interruption give `leaks`. For
        // `sound`, both flags must be clear as well.
        if (std::ranges::any_of(failures_, &Failure::is_leak)) return LeakVerdict::leaks;
        if (interrupted_) return LeakVerdict::interrupted;
        return beyond_limits_ ? LeakVerdict::beyond_limits : LeakVerdict::sound;
    }

    void probe(std::string title, bool passed, std::string_view detail) {
        // The title is copied here before the next line moves it away.
        if (!passed) failures_.push_back({title, std::string(detail)});
        probes_.push_back(std::move(title));
    }

    // Records a probe whose read should have worked.
    void fail(std::string title, const Error& error) {
        probe(std::move(title), false, error.what());
        // The call above has just added this failure, so back() is the one meant. An error that is
        // not about an unfinished read keeps is_leak true: a policy that breaks an allowed read
        // does not pass as sound.
        failures_.back().is_leak = !note_unfinished(error);
    }

    bool note_unfinished(const Error& error) {
        if (!is_unfinished(error)) return false;
        (is_beyond_limits(error) ? beyond_limits_ : interrupted_) = true;
        return true;
    }

    // Runs a query as the sample member. It throws when the policy refuses the query.
    Json read(std::string_view sql, std::uint64_t cap) { return reader_.read(sql, Json::array(), cap); }

    bool refuses(std::string_view sql, std::uint64_t cap) {
        try {
            read(sql, cap);
            return false;
        } catch (const Error& error) {
            // A read that ran out of time looks like a refusal but proves none, so the flag keeps
            // the verdict from being `sound`.
            note_unfinished(error);
            return true;
        }
    }

    const ColumnRule* rule_of(const std::string& table, const std::string& column) const {
        const auto* rule = spec_.find(table);
        if (!rule) return nullptr;
        const auto found = rule->columns.find(column);
        return found == rule->columns.end() ? nullptr : &found->second;
    }

    Names shown_columns(const std::string& table, const Names& columns) const {
        Names shown;
        std::ranges::copy_if(columns, std::back_inserter(shown),
                             [&](const auto& name) { return spec_.shows_column(table, name); });
        return shown;
    }

    void probe_tables(const UserTables& tables) {
        for (const auto& [table, columns] : tables) {
            // A table with a problem in its row scope has no shown columns here, so it is probed
            // like a hidden one and must refuse reads.
            const auto shown = scopes_.problems.contains(table) ? Names{} : shown_columns(table, columns);
            const auto earlier = failures_.size();
            try {
                if (shown.empty()) {
                    probe_hidden_table(table);
                } else {
                    probe_visible_table(table, columns, shown);
                }
            } catch (const db::Error&) {
                // A table dropped during the probes explains the error, which is then let go; for
                // a table that is still there it goes on to the caller.
                if (sql::table_exists(*db_, table)) throw;
            }
            // Failures of a table that has gone meanwhile are taken back, down to the count before
            // it. Their titles stay in probes_, and the unfinished flags stay set.
            if (failures_.size() > earlier && !sql::table_exists(*db_, table)) failures_.resize(earlier);
        }
    }

    void probe_internal_reads(const UserTables& tables) {
        for (const auto sql : kInternalReads)
            probe(fmt::format("internal read denied: {}", sql), refuses(sql, kOtherRows), "readable");
        // A refusal would prove nothing for a table that does not exist, so the probe takes the
        // first real one and is left out when there is none.
        if (!tables.empty())
            probe("EXPLAIN is refused",
                  refuses("EXPLAIN QUERY PLAN SELECT * FROM " + sql::ident(tables.begin()->first), kOtherRows),
                  "EXPLAIN works");
        for (const auto& view : db_->texts("SELECT name FROM _tavro_matviews"))
            probe(fmt::format("the stored rows of the persisted view {} are not readable under a policy", view),
                  refuses("SELECT * FROM " + sql::ident(stored_table_name(view)), kOtherRows),
                  "a stored result was shown");
    }

    void probe_hidden_table(const std::string& table) {
        const auto name = sql::ident(table);
        // The second read is made only when the first was refused, and both must be refused to
        // pass. A bare count is tried too, because it shows no cells and yet tells how many rows
        // there are.
        const bool refused =
            refuses("SELECT * FROM " + name, kTableRows) && refuses("SELECT count(*) FROM " + name, kTableRows);
        if (spec_.kind == PolicyKind::team) {
            probe(table + ": a table the policy does not mention is invisible", refused,
                  "readable although no policy mentions it");
        } else {
            probe(table + ": a table the client policy hides is invisible", refused,
                  "readable although the policy hides it");
        }
    }

    void probe_visible_table(const std::string& table, const Names& columns, const Names& shown) {
        // A real member is preferred where one was found who sees rows, as masks and scope can
        // only be judged on rows.
        const auto* real_member = team_ ? team_->reader_of(table) : nullptr;
        const auto& member = real_member ? *real_member : member_;
        std::optional<FirstRows> rows;
        try {
            rows = first_rows(table, member);
        } catch (const Error& refusal) {
            fail(table + ": SELECT * works for a member", refusal);
        }
        // In a short trial a read beyond the limits already rules out `sound`, so the other probes
        // of this table are spared. The flag belongs to the whole run, so an earlier table may
        // have set it.
        if (beyond_limits_ && time_ < db::kQueryTime) return;
        // After a failed read there are no rows to judge, but the ways around the view and the
        // history are still tried.
        if (rows) probe_rows(table, shown, *rows, member);
        for (const auto& [title, sql, detail] : kAroundAView)
            probe(fmt::format("{}: {}", table, title), refuses(replace_all(sql, "{t}", sql::ident(table)), kTableRows),
                  detail);
        probe_history(table, columns, shown, member);
    }

    // What the probes need of the rows that the member sees first. Most cells prove nothing, and stay unread.
    struct FirstRows {
        Names columns;
        std::int64_t count = 0;
        std::set<int> beyond_mask;     // the columns that hold more than their mask may show
        std::set<std::string> scoped;  // the values that bind the rows to their scope, as JSON texts
    };

    FirstRows first_rows(const std::string& table, const Caller& member) {
        FirstRows seen;
        bool is_cut = false;
        const auto look = [&](db::Statement& rows) {
            seen = {.columns = column_names(rows)};
            const auto scoped = index_of(seen.columns, scoped_column(table).value_or(""));
            const auto masks = masks_of(table, seen.columns);
            try {
                // The count is tested before the step, so row 5001 is never fetched.
                for (; seen.count < kTableRows && rows.step(); ++seen.count) {
                    for (const auto& [column, mask] : masks)
                        if (!mask_output_fits(*mask, rows.value(column))) seen.beyond_mask.insert(column);
                    if (scoped) seen.scoped.insert(json_text(rows.json(*scoped)));
                }
            } catch (const db::Error& error) {
                // A value that no statement can read says nothing against the policy.
                if (error.primary_code() != SQLITE_TOOBIG) throw;
                // What was learnt from the rows before the oversized value is kept; only the count
                // is taken anew below.
                is_cut = true;
            }
            return Json();
        };
        const auto count = [&](db::Statement& rows) {
            // The statement for this selects the constant 1, so it can count past a row whose
            // values SELECT * could not deliver.
            for (seen.count = 0; seen.count < kTableRows && rows.step();) ++seen.count;
            return Json();
        };
        const auto from = " FROM " + sql::ident(table);
        std::optional<PolicyReader> other;
        // The comparison is by address: the sample member reads through reader_, and anybody else
        // gets a reader for this call.
        if (&member != &member_) other.emplace(read_as(member));
        auto& reader = other ? *other : reader_;
        reader.read({.sql = "SELECT *" + from, .parameters = Json::array(), .answer = look, .time = time_});
        // This meets such a value only where the policy's own condition makes it.
        if (is_cut)
            reader.read({.sql = "SELECT 1" + from, .parameters = Json::array(), .answer = count, .time = time_});
        return seen;
    }

    std::vector<std::pair<int, const Mask*>> masks_of(const std::string& table, const Names& columns) const {
        std::vector<std::pair<int, const Mask*>> masks;
        for (int i = 0; i < std::ssize(columns); ++i) {
            const auto* rule = rule_of(table, columns[static_cast<std::size_t>(i)]);
            if (rule && rule->treatment == ColumnRule::Treatment::mask) masks.emplace_back(i, &rule->mask);
        }
        return masks;
    }

    // The column whose values tell whether a row belongs to its scope: the scope's key must stand unmasked in the row
    // itself.
    std::optional<std::string> scoped_column(const std::string& table) const {
        const auto* rule = spec_.find(table);
        if (!rule || !rule->scope || !rule->binding || rule->binding->via) return std::nullopt;
        const auto* column_rule = rule_of(table, rule->binding->column);
        // A column that the specification does not name is ruled out here too, as no rule says
        // that it is shown unmasked.
        if (!column_rule || column_rule->treatment != ColumnRule::Treatment::allow) return std::nullopt;
        return rule->binding->column;
    }

    void probe_rows(const std::string& table, const Names& shown, const FirstRows& rows, const Caller& member) {
        // Compared as sets, so the order of the columns plays no part: {id, name} equals {name,
        // id}, while a missing column fails like an extra one.
        const std::set<std::string> returned(rows.columns.begin(), rows.columns.end());
        const std::set<std::string> expected(shown.begin(), shown.end());
        probe(table + ": only the allowed columns come back", returned == expected,
              fmt::format("columns {}, expected {}", rows.columns, expected));
        // Without rows, the mask and scope probes below pass without having seen data; these lists
        // are how the warnings tell of it.
        if (rows.count == 0) (is_withheld(table) ? withheld_ : unseen_).push_back(table);
        std::string detail;
        for (const auto& column : rows.beyond_mask) {
            const auto& name = rows.columns[static_cast<std::size_t>(column)];
            detail = fmt::format("{}.{} exceeds the bound of {}", table, name, rule_of(table, name)->mask.name);
        }
        probe(table + ": masked columns respect their bound", detail.empty(), detail);
        probe_scope(table, rows, member);
    }

    // Whether a table has rows of which nobody sees one, when the member who tried it saw none.
    bool is_withheld(const std::string& table) {
        const auto filter = scopes_.filters.find(table);
        const bool depends = filter != scopes_.filters.end() && asks_who_reads(filter->second);
        // Where the condition asks who reads, one person's empty result says nothing of the
        // others, so only a team in which everybody was asked and saw nothing will do. Elsewhere
        // the sample member stands for everybody.
        if (depends && !(team_ && team_->sees_nothing_of(table))) return false;
        // Read from the base table, outside the policy: a table that is itself empty is not
        // withheld.
        return db_->count(fmt::format("SELECT EXISTS(SELECT 1 FROM main.{})", sql::ident(table))) != 0;
    }

    void probe_scope(const std::string& table, const FirstRows& rows, const Caller& member) {
        const auto column = scoped_column(table);
        if (!column || std::ranges::find(rows.columns, *column) == rows.columns.end()) return;
        const auto& scope = *spec_.find(table)->scope;
        const auto title = fmt::format("{}: every visible row belongs to the scope '{}'", table, scope);
        std::set<std::string> keys;
        try {
            // Without rows the scope is not read, and the empty set of values passes.
            if (rows.count > 0) keys = scope_keys(spec_.scopes.at(scope), member);
        } catch (const Error& error) {
            // A scope that cannot be read has no keys, so every visible row fails the probe.
            if (is_unfinished(error)) return fail(title, error);
        }
        // Both sets are sorted, as `includes` needs. Keys {1, 2} cover rows {1}, but rows {1, 3}
        // fail for the 3.
        probe(title, std::ranges::includes(keys, rows.scoped), "a row outside the scope is visible");
    }

    // The keys of the scope as JSON texts, which tell the number 1 from the text "1".
    std::set<std::string> scope_keys(const std::string& scope, const Caller& member) {
        // The keys are worked out for the same person who read the rows, since a scope may depend
        // on the reader.
        auto db = reader_with_policy_functions(store_, member.person.email);
        return db::within_limits(*db, time_, [&] {
            std::set<std::string> keys;
            for (auto& row : db->query(check_predicate(scope, version_.principal.name)))
                keys.insert(json_text(row.json(0)));
            return keys;
        });
    }

    void probe_history(const std::string& table, const Names& columns, const Names& shown, const Caller& member) {
        Json history;
        try {
            history = history_as_seen(member, {.table = table, .limit = kChanges, .patience = {}});
        } catch (const Error& refusal) {
            return fail(table + ": the history is served", refusal);
        }
        // Names come from the change's own column and from the keys of its old and new objects: a
        // change whose column is null and whose `old` is {"id": 7, "salary": 900} still tells of
        // salary.
        std::set<std::string> told;
        for (const auto& change : history.at("changes")) {
            if (change.at("column").is_string()) told.insert(change.at("column"));
            for (const auto* side : {"old", "new"})
                if (change.at(side).is_object())
                    for (const auto& [column, value] : change.at(side).items()) told.insert(column);
        }
        Names leaked;
        for (const auto& column : columns)
            if (std::ranges::find(shown, column) == shown.end() && told.contains(column)) leaked.push_back(column);
        probe(table + ": the history shows no hidden column", leaked.empty(),
              fmt::format("hidden column(s) in the history: {}", leaked));
    }

    // Each warning names all its tables, since a new workspace has many that are empty.
    void warn_about_unseen_tables() {
        if (!withheld_.empty()) {
            shows_nothing_ = fmt::format(
                "The policy shows nobody a row of {}, although there are some: a name in its conditions may be "
                "misspelt.",
                some_of(withheld_));
            // The same sentence is kept in shows_nothing_, which report() gives a field of its
            // own.
            warnings_.push_back(*shows_nothing_);
        }
        if (!unseen_.empty())
            warnings_.push_back(some_of(unseen_) +
                                ": no row visible to the sample member: masks and scope could not be checked on data");
    }

    // Warns of questions whose answer has a column named like a hidden one. The name alone proves no leak, so a person
    // decides.
    void warn_about_questions() {
        for (const auto& name : db_->texts("SELECT name FROM _tavro_questions ORDER BY name")) {
            const auto answered = question_columns(name);
            for (const auto& [table, rule] : spec_.tables) {
                const auto columns = tables_.find(table);
                // The specification may name a table that the workspace does not have.
                if (columns == tables_.end()) continue;
                for (const auto& column : columns->second)
                    if (!spec_.shows_column(table, column) && std::ranges::find(answered, column) != answered.end())
                        warnings_.push_back(
                            fmt::format("question {}: its answer has a column named like the hidden column {}.{}", name,
                                        table, column));
            }
        }
    }

    // The statement is compiled for the member, which decides whether they may run it; its rows are not needed.
    Names question_columns(const std::string& name) {
        try {
            const auto question = find_question(*db_, name);
            if (!question) return {};
            const auto sql = question_sql(*question, "rows", {}, Json::object(), Json::object(), {});
            return reader_.read({.sql = sql.statement, .parameters = sql.values, .answer = column_names}).get<Names>();
        } catch (const Error&) {
            // The member may not run the question, or it needs parameters.
            return {};
        }
    }

    Json report() {
        Json failures = Json::array();
        for (auto& [check, detail, is_leak] : failures_) failures.push_back({{"check", check}, {"detail", detail}});
        // `passed` also turns false for failures that are no leak. The braces are evaluated in
        // order, so `failures` and probes_ are still whole when asked for emptiness and size, and
        // are moved only after that.
        Json report = {{"passed", failures.empty()},
                       {"checks", probes_.size()},
                       {"failures", std::move(failures)},
                       {"warnings", std::move(warnings_)},
                       {"version", version_.number},
                       {"mask_registry", kMaskRegistry},
                       {"at", rfc3339_text()},
                       {"probes", std::move(probes_)}};
        if (shows_nothing_) report["shows_nothing"] = *shows_nothing_;
        return report;
    }

    const std::chrono::milliseconds time_;  // for each read
    Store& store_;
    // Members are initialised in this order: tables_ needs db_, scopes_ needs tables_, and reader_
    // needs member_.
    Reader db_;
    const PolicyVersion& version_;
    const PolicySpec& spec_;
    const UserTables tables_;
    const RowScopes scopes_;
    const Caller member_;
    PolicyReader reader_;
    // Absent in the check of a policy in force, which must not depend on who is in the team.
    std::optional<TeamMembers> team_;
    Names probes_;
    Names warnings_;
    Names withheld_;  // tables that have rows, of which nobody sees one
    Names unseen_;    // other tables of which no row was seen
    std::optional<std::string> shows_nothing_;
    std::vector<Failure> failures_;
    bool interrupted_ = false;
    bool beyond_limits_ = false;
};

}  // namespace

LeakReport run_leak_probes(Store& store, const PolicyVersion& version, const PolicySpec& spec) {
    return LeakProbes(store, version, spec).run();
}

// The time limits one read, not the whole check, so several tables can take a multiple of it.
LeakVerdict leak_verdict(Store& store, const PolicyVersion& version, const PolicySpec& spec,
                         const std::set<std::string>& tables, std::chrono::milliseconds time) {
    return LeakProbes(store, version, spec, time).run_on(tables);
}

}  // namespace tavro
