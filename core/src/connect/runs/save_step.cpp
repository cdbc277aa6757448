#include <fmt/format.h>

#include <functional>

#include "base/text.h"
#include "provider/masked_texts.h"
#include "runs/cursor_time.h"
#include "runs/run_steps.h"

namespace tavro {

namespace {

// A newer version may have made the table anew, and the connection's code may have passed to another account. This
// run's cursor would then skip records that the table lacks.
bool save_if_current(const RunBasis& basis, const std::function<void(db::Connection&)>& save) {
    const auto& snapshot = basis.plan.snapshot;
    return with_writer(basis.caller.store, basis.caller.person.email, [&](db::Connection& db) {
        const bool is_current = still_current(db, snapshot) &&
                                load_connector(db, snapshot.connector.name).version == snapshot.connector.version;
        if (is_current) save(db);
        return is_current;
    });
}

SealedTableEnd settle(const RunBasis& basis, const WhatCame& came, const Verdict& verdict) try {
    if (!verdict.counts_as_read) return {};
    auto settlement = sealed_rows_settle(basis.caller, basis.run, verdict.deleted);
    const bool ends_source = verdict.deleted.of_earlier_source && !settlement.left_earlier_source;
    if (came.is_complete())
        save_if_current(
            basis, [&](db::Connection& db) { note_whole_reading(db, basis.request.key, basis.run.id, ends_source); });
    settlement.full_read = came.is_complete() && basis.before.begins_anew() && !came.script.state;
    return {.settlement = settlement};
} catch (const Error& error) {
    return {.error = error.what()};
}

// A script may set its state before it hands the records over. That state would skip those that a cancel dropped, and
// those that must be read again.
bool save_state(const RunBasis& basis, const WhatCame& came) {
    const auto& state = came.script.state;
    if (!state || came.lacks_pages() || came.proof.came_again > 0) return false;
    if (came.tally.is_cut || came.tally.to_read_again > 0) return false;
    return save_if_current(basis, [&](db::Connection& db) { save_stream_state(db, basis.request.key, *state); });
}

Watermark with_overlap(const RunBasis& basis, const std::string& cursor) {
    return {cursor, overlap_after(std::chrono::steady_clock::now() - basis.started, cursor)};
}

Watermark next_watermark(const RunBasis& basis, const WhatCame& came, const Verdict& verdict, bool is_read_again) {
    const auto cursor = bare_text(*came.found.greatest_cursor);
    if (is_read_again) {
        const bool from_start = !came.after || verdict.held_back;
        return {.value = cursor, .begin = from_start ? "" : cursor_to_ask_from(came.after->value, came.after->overlap)};
    }
    // What changes now comes behind a backlog, and a single page as long as the code asked for may leave one.
    const auto& [proof, end] = std::tie(came.proof, came.proof.open_end);
    if (came.script.more_records || (proof.in_one_answer && end && end->greater.empty())) return {.value = cursor};
    return with_overlap(basis, cursor);
}

// Gives what `Saved` tells of it.
std::optional<std::string> advance_watermark(const RunBasis& basis, const WhatCame& came, const Verdict& verdict,
                                             const Saved& saved) {
    if (!basis.request.advance) return "NOT advanced (`advance=true` to advance it, after this check)";
    const auto save = [&](const Watermark& watermark) {
        return save_if_current(basis, [&](db::Connection& db) { save_watermark(db, basis.request.key, watermark); });
    };
    // Where all that must be read again is too much for one run, the stream would stand still. What changed since the
    // last run comes first then.
    const bool reached_limit = verdict.status == RunStatus::partial && !came.script.complete;
    if (reached_limit && !basis.request.max_pages && came.after && came.after->begin)
        save(with_overlap(basis, came.after->value));
    if (!verdict.counts_as_read || (saved.sealed_table && saved.sealed_table->error))
        return "NOT advanced: the run is incomplete, in error or has rejections";
    if (!came.found.greatest_cursor) {
        const auto& field = basis.plan.stream.incremental.cursor_field;
        if (!field || came.tally.fetched == 0) return std::nullopt;
        return "NOT advanced: " + no_cursor_sentence(*field);
    }
    if (const auto count = came.tally.to_read_again; count > 0)
        return fmt::format(
            "NOT advanced: {} of the records were written back meanwhile, and the next run reads them again", count);
    const auto next = next_watermark(basis, came, verdict, saved.is_read_again);
    return save(next) ? next.value : "NOT advanced: the connector or the connection changed during the run";
}

}  // namespace

// Writes of their own: what one of them saved stays when the next one fails. The rows come first, since no run that
// begins with a cursor would find those that are missing now.
Saved save_progress(const RunBasis& basis, const WhatCame& came, const Verdict& verdict) {
    Saved saved{.is_read_again = verdict.must_read_again};
    keep_masked_texts(basis.provider);
    if (basis.plan.sealed) {
        saved.sealed_table = settle(basis, came, verdict);
        // Those that were written back just now are left, and a cursor would not bring the next run back to them.
        const auto& settlement = saved.sealed_table->settlement;
        saved.is_read_again |=
            settlement && verdict.deleted.missing_since == kAllMissing && settlement->missed_once > 0;
    }
    saved.state_saved = save_state(basis, came);
    saved.watermark = advance_watermark(basis, came, verdict, saved);
    const auto& before = basis.before;
    const bool reads_anew = must_read_anew(before, came.records);
    if ((verdict.counts_as_read || saved.state_saved) && (reads_anew || came.records != before.records))
        save_if_current(basis, [&](db::Connection& db) {
            note_records(db, basis.request.key, came.records);
            if (reads_anew) read_anew(db, basis.request.key);
        });
    return saved;
}

}  // namespace tavro
