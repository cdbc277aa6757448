#include <algorithm>

#include "connections/connections.h"
#include "connections/last_runs.h"
#include "provider/provider_call.h"
#include "provider/requests.h"
#include "runs/run_log.h"
#include "runs/run_steps.h"

namespace tavro {

namespace {

bool has_answer(const sandbox::Outcome& script, bool (*is_like)(int status)) {
    return std::ranges::any_of(script.statuses, is_like, [](const auto& answers) { return answers.first; });
}

// Code that leaves a backlog must have come further than where this run began, by the cursor or by what it keeps of
// its own. A remote tool may have no way to ask for more.
bool stands_still(const RunBasis& basis, const WhatCame& came) {
    const auto& script = came.script;
    if (!script.more_records || came.tally.fetched == 0 || came.cursor_moved) return false;
    if (script.state && script.state != basis.before.state) return false;
    return basis.plan.stream.incremental.cursor_field || !is_mcp_connector(basis.plan.snapshot.spec());
}

// Before the records themselves are looked at.
RunStatus status_of_reading(const RunBasis& basis, const WhatCame& came) {
    if (came.was_cancelled) return RunStatus::cancelled;
    if (came.script.error) return RunStatus::failed;
    if (basis.request.dry_run) return came.tally.rejected > 0 ? RunStatus::partial : RunStatus::ok;
    // Code that reads a web service may bring several versions of a record on purpose, and the last one counts. What a
    // remote tool lists are different things.
    const bool has_lost_records = is_mcp_connector(basis.plan.snapshot.spec()) && came.found.same_key > 0;
    const bool lacks_records = !came.script.complete || came.tally.key_missing > 0 || came.proof.came_again > 0 ||
                               came.lacks_pages() || came.misread_cursor || has_lost_records;
    return lacks_records ? RunStatus::partial : RunStatus::ok;
}

std::string_view cause_of_failure(const RunBasis& basis, const WhatCame& came) {
    auto& store = basis.caller.store;
    const auto& [connector, stream, connection] = basis.request.key;
    // A person may have removed it meanwhile.
    if (!find_connector(*store_reader(store), connector)) return "";
    if (refusal_of_secrets(basis, came) ||
        known_refusal(basis.provider.providers, store, read_connection(store, connector, connection)))
        return kNeedsSignIn;
    const auto is_unable = [](int status) { return status / 100 == 5; };
    return basis.provider.last_call != LastCall::answered || has_answer(came.script, is_unable) ? kUnanswered : "";
}

// Whether a table that held many rows would lose nearly all of them. Then the service has more likely taken a right
// away, or lists something else, than deleted its records.
bool would_lose_nearly_all(std::int64_t missing, std::int64_t brought) {
    constexpr std::int64_t kManyRows = 20;
    return missing + brought >= kManyRows && missing > brought * 9;
}

// Which rows count as deleted. A list that did not come in one answer may have hidden a row, so two runs in a row must
// miss it. A total is enough where the next run reads everything again, and would find the row.
void judge_missing_rows(const RunBasis& basis, const WhatCame& came, Verdict& verdict) {
    const auto& before = basis.before;
    const auto& answers = came.script.statuses;
    const bool had_success = answers.empty() || has_answer(came.script, [](int status) { return status / 100 == 2; });
    const bool moves_on = basis.request.advance && came.found.greatest_cursor;
    const bool is_proved = moves_on ? came.proof.in_one_answer : came.proof.is_whole;
    const auto missing_since = !had_success ? 0 : is_proved ? kAllMissing : before.last_whole;
    // What is left of another source is gone as soon as a row of the present one would be.
    if (basis.run.earlier_source != 0) {
        verdict.deleted.of_earlier_source = missing_since > 0;
        verdict.must_read_again |= missing_since == 0;
    }
    // Code that began with a cursor or keeps a state may have asked only for what changed since.
    if (!before.begins_anew() || came.script.state) return;
    if (before.is_unasked && basis.plan.stream.incremental.cursor_field) return;
    auto db = store_reader(basis.caller.store);
    const auto missing = count_missing_rows(*db, basis.run);
    const auto brought = static_cast<std::int64_t>(came.tally.rows_written);
    if (missing == 0) return;
    verdict.misses_rows = true;
    if (!had_success || (would_lose_nearly_all(missing, brought) && !rows_were_held_back(*db, basis.request.key)))
        verdict.held_back = missing;
    else
        verdict.deleted.missing_since = missing_since;
    // A cursor would not bring the next run back to them.
    verdict.must_read_again |= verdict.deleted.missing_since == 0;
}

}  // namespace

bool moves_on(const RunBasis& basis, const WhatCame& came) {
    const bool leaves_backlog = came.script.more_records && basis.plan.stream.incremental.cursor_field;
    return came.script.state || (leaves_backlog && basis.request.advance);
}

std::optional<int> refusal_of_secrets(const RunBasis& basis, const WhatCame& came) {
    const auto& [connector, secrets] = std::tie(basis.plan.snapshot.connector, basis.plan.snapshot.secrets);
    const auto& answers = came.script.statuses;
    if (answers.size() != 1 || (secrets.empty() && !is_mcp_connector(connector.spec))) return std::nullopt;
    const int status = answers.begin()->first;
    const auto was_accepted = [&] {
        return !uses_session(connector.spec) &&
               is_accepted_connection(*store_reader(basis.caller.store), connector.name, basis.request.key.connection);
    };
    return status == 401 || (status == 403 && !was_accepted()) ? std::optional(status) : std::nullopt;
}

Verdict judge(const RunBasis& basis, const WhatCame& came) {
    Verdict verdict{.status = status_of_reading(basis, came)};
    if (verdict.status == RunStatus::failed) {
        verdict.cause = cause_of_failure(basis, came);
        verdict.cut_short = came.refused_for_now || basis.provider.last_call != LastCall::answered ||
                            has_answer(came.script, speaks_of_this_moment);
    }
    verdict.cut_short |= verdict.status == RunStatus::cancelled;
    if (basis.request.dry_run || verdict.status != RunStatus::ok) return verdict;
    if (stands_still(basis, came)) return {.status = RunStatus::partial, .stands_still = true};

    verdict.counts_as_read = true;
    verdict.must_read_again = came.proof.may_have_skipped && !moves_on(basis, came);
    if (basis.plan.sealed && came.is_complete()) judge_missing_rows(basis, came, verdict);
    for (const auto& [record, reason] : came.records.refused) verdict.deleted.kept.push_back(record);
    // It is the status alone that tells of a field which the service has renamed, and of records that the table
    // refuses.
    if (!came.records.absent_fields.empty() || !came.records.refused.empty() || came.proof.unanswered > 0)
        verdict.status = RunStatus::partial;
    return verdict;
}

}  // namespace tavro
