/*
 * Tries a transform's code on samples, table values and expected pairs, and reports the outputs
 * and whether the code passed. try_transform gathers the inputs, runs each twice through one
 * sandboxed transform and lets problems_of judge the results. For a report that is kept,
 * report_to_keep removes the table's inputs and notes which table was read and at which point of
 * the history. readable_report uses that note to decide whether a reader gets the values that came
 * from the table.
 */
#include "transforms/transform_trial.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json_view.h"
#include "base/text.h"
#include "db/connection.h"
#include "db/sql.h"
#include "guard/read.h"
#include "policy/earlier_tables.h"
#include "policy/masks.h"
#include "transforms/column_script.h"

namespace tavro {

namespace {

constexpr std::size_t kMostInputs = 30;
// No more values are read from a table once they have so many bytes.
constexpr std::size_t kInputBytes = 16 << 20;

// What the code gets of each value: the whole text, of which an answer shows the beginning.
std::vector<std::optional<std::string>> read_column(const Caller& caller, const std::string& table,
                                                    const std::string& column) {
    // The column is qualified with its table, because SQLite takes an unknown bare name in double quotes for a text.
    const auto name = "t." + sql::ident(column);
    // Repeats and NULLs are left out in the query, so that they do not use up the 30 places.
    const auto query = fmt::format("SELECT DISTINCT {} FROM {} AS t WHERE {} IS NOT NULL LIMIT {}", name,
                                   sql::ident(table), name, kMostInputs);
    std::vector<std::optional<std::string>> texts;
    const auto read = [&](db::Statement& row) {
        // Starts afresh on each call, so that a repeated run of the query would not double the
        // values.
        texts.clear();
        // The size is added after a row is read, so the value that crosses the limit is kept and
        // is the last: at 15 MiB, one of 3 MiB still comes in.
        for (std::size_t size = 0; size < kInputBytes && row.step(); size += texts.back().value_or("").size()) {
            texts.push_back(db::text_of(row.value(0)));
            if (texts.back()) texts.back() = clean_utf8(*texts.back());
        }
        // The values leave through `texts`; the guarded answer itself stays empty.
        return Json();
    };
    sql_guard_read(caller, GuardedQuery{.sql = query, .parameters = Json::array(), .answer = read});
    return texts;
}

std::vector<std::int64_t> integer_arguments(const Json& list) {
    const auto is_integer = [](const Json& item) { return item.is_number_integer(); };
    if (list.size() > kMostTransformArguments || !std::ranges::all_of(list, is_integer))
        throw Error(fmt::format("args: up to {} whole numbers", kMostTransformArguments));
    return list.get<std::vector<std::int64_t>>();
}

// What the code gets of a value that is stored so, and what a reader gets of its result; absent for NULL.
std::optional<std::string> served_text(const Json& value) { return db::text_of(db::value_of(value)); }

// One value on its way through the code.
struct Try {
    // "samples", "table" or "expect". The kept report relies on "table" to find the values that
    // need a reader's rights.
    std::string from;
    std::optional<std::string> input;
    // Absent when nothing is expected; a Json null in it means that NULL is expected.
    std::optional<Json> expected = std::nullopt;

    Json output = nullptr;
    std::optional<std::string> error = std::nullopt;
    bool repeatable = true;

    // Compared as served text, so the number 42 counts as unchanged from the input "42".
    bool unchanged() const { return served_text(output) == input; }
    bool missed() const { return expected && served_text(*expected) != served_text(output); }

    Json report() const {
        Json entry = {{"from", from}, {"input", input ? shown_value(*input) : Json()}, {"output", output}};
        if (expected) entry["expected"] = *expected;
        if (error) entry["error"] = *error;
        return entry;
    }
};

// The samples, then values of the table's column as the person may read them, at most 30 in all.
std::vector<Try> transform_test_inputs(const Caller& caller, const TrialRequest& request) {
    std::vector<Try> tries;
    // Nulls are skipped but still use up a place: with 5 nulls among the first 30 samples, 25 are
    // tried and the 31st is not looked at.
    for (std::size_t i = 0; i < std::min(request.samples.size(), kMostInputs); ++i)
        if (!request.samples[i].is_null())
            tries.push_back({.from = "samples", .input = served_text(request.samples[i])});
    if (request.table && request.column)
        for (auto& text : read_column(caller, *request.table, *request.column))
            if (tries.size() < kMostInputs) tries.push_back({.from = "table", .input = std::move(text)});
    if (tries.empty()) {
        throw Error(
            "give `samples` (strings) or `table` and `column` (a few real values are read with your own rights): a "
            "transform is never enabled untested");
    }
    return tries;
}

std::vector<Try> planned_tries(const Caller& caller, const TrialRequest& request) {
    // Throws when there are neither samples nor table values, so expected pairs alone are not
    // enough.
    auto tries = transform_test_inputs(caller, request);
    for (const auto& item : request.expect) {
        // At most 30 tries exist before this loop, which leaves room for at least 30 pairs.
        if (tries.size() == 2 * kMostInputs) break;
        if (!item.is_object()) continue;
        tries.push_back(
            {.from = "expect", .input = served_text(member(item, "input")), .expected = member(item, "output")});
    }
    return tries;
}

void run(sandbox::Transform& transform, const std::vector<std::int64_t>& arguments, Try& attempt) {
    // As in a query, the code is not called for NULL; the output stays null without an error.
    if (!attempt.input) return;
    try {
        const auto value = script_value(transform(*attempt.input, arguments));
        // apply_transform would give a bare NULL here. A trial keeps the reason, and the output
        // stays null.
        if (is_too_long(value)) {
            attempt.error = fmt::format("the result has more than {} characters", kMostTransformCharacters);
        } else {
            attempt.output = db::json_of(value);
        }
    } catch (const sandbox::ScriptError& error) {
        attempt.error = error.what();
    }
}

std::vector<std::string> problems_of(const std::vector<Try>& tries) {
    std::vector<std::string> problems;
    const auto complain = [&](const auto& is_wrong, std::string_view what) {
        const auto count = std::ranges::count_if(tries, is_wrong);
        if (count > 0) problems.push_back(fmt::format("{} of {} values: {}", count, tries.size(), what));
    };
    const auto has_failed = [](const Try& t) { return t.error.has_value(); };
    // The first failure's message stands for all of them, while the count covers every failed
    // value.
    if (const auto failed = std::ranges::find_if(tries, has_failed); failed != tries.end())
        complain(has_failed, *failed->error);
    complain([](const Try& t) { return !t.repeatable; }, "the same input gives two different outputs");
    complain(&Try::missed, "the output is not the expected one");
    // The checks below look at the outputs as a whole and would mislead after a failure: code that
    // throws on each value would also be said to return only null.
    if (!problems.empty()) return problems;

    const auto is_null = [](const Try& t) { return t.output.is_null(); };
    if (std::ranges::all_of(tries, is_null)) {
        problems.push_back("the code returns only null");
    } else if (std::ranges::all_of(tries, [&](const Try& t) { return is_null(t) || t.unchanged(); })) {
        problems.push_back("the code returns its input unchanged");
    }
    return problems;
}

Json report_of(const std::vector<std::string>& problems, const std::vector<Try>& tries) {
    Json values = Json::array();
    for (const auto& attempt : tries) values.push_back(attempt.report());
    return {{"passed", problems.empty()}, {"problems", problems}, {"values", std::move(values)}};
}

}  // namespace

Json try_transform(const Caller& caller, const std::string& code, const TrialRequest& request,
                   const std::stop_token& stop, MemoryShares* memory) {
    // Checked before any table is read.
    const auto arguments = integer_arguments(request.arguments);
    auto tries = planned_tries(caller, request);
    std::vector<std::string> problems;
    sandbox::TransformOptions options{.cancel = stop};
    if (memory) options.memory.emplace(*memory, caller.person.email);
    try {
        sandbox::Transform transform(code, std::move(options));
        for (auto& attempt : tries) run(transform, arguments, attempt);
        // The second pass starts after the whole first one, on the same transform, so a result
        // that depends on earlier calls has a chance to differ.
        for (auto& attempt : tries) {
            Try again{.from = attempt.from, .input = attempt.input};
            run(transform, arguments, again);
            // Only outputs are compared. A value that fails both times is null twice and counts as
            // repeatable; one that fails only once against a non-null output does not.
            attempt.repeatable = again.output == attempt.output;
        }
        problems = problems_of(tries);
    } catch (const sandbox::ScriptError& error) {
        // run() keeps errors of single values to itself, so this one comes from setting up the
        // code. No value was tried, and the report lists none.
        problems = {error.what()};
        tries.clear();
    }
    // What a stop cut off says nothing about the code.
    if (stop.stop_requested()) throw Error("cancelled");
    return report_of(problems, tries);
}

Json report_to_keep(db::Connection& db, Json report, const TrialRequest& request) {
    // The outputs remain, and they can still tell something about the table; hence the note below.
    for (auto& value : report["values"])
        if (value["from"] == "table") value.erase("input");
    if (request.table && request.column)
        report["read"] = {{"table", *request.table}, {"change", db.count("SELECT max(id) FROM _tavro_history")}};
    return report;
}

Json readable_report(db::Connection& db, const Sight& sight, Json report) {
    const auto read = member(report, "read");
    // The note goes before the first return, so no reader gets it.
    if (!read.is_null()) report.erase("read");
    if (sight.sees_everything() || !report.is_object()) return report;
    const auto table = JsonView(read).text("table");
    // The table must be wholly visible and the noted change later than the one last_before gives:
    // 120 passes against 90 but not against 120. A report without the note falls through to the
    // filter.
    if (!table.empty() && sight.sees_whole(table) &&
        JsonView(read).id("change") > EarlierTables(db, sight, table).last_before(table).change)
        return report;
    // Table values are dropped with their outputs, while `passed` and `problems` stay, so the
    // counts there can exceed the values listed.
    Json values = Json::array();
    for (const auto& value : report["values"])
        if (value["from"] != "table") values.push_back(value);
    report["values"] = std::move(values);
    return report;
}

}  // namespace tavro
