#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "db/sql.h"
#include "guard/errors.h"
#include "guard/read.h"
#include "provider/requests.h"
#include "runs/connector_code.h"
#include "runs/cursor_time.h"
#include "runs/provider_binding.h"
#include "runs/run_steps.h"
#include "runs/tool_fields.h"
#include "store/dependencies.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestResult = 64 << 20;

// All rows with their whole values: a stream that got only a part of its parents would take the children of the others
// for deleted. Written as text row by row: as one JSON value a large result would take many times its size.
std::string whole_result(db::Statement& statement) {
    Json columns = Json::array();
    for (int column = 0; column < statement.columns(); ++column) columns.push_back(statement.name(column));
    auto result = fmt::format(R"({{"columns":{},"rows":[)", json_text(columns));
    std::size_t count = 0;
    for (; statement.step(); ++count) {
        Json row = Json::array();
        for (int column = 0; column < statement.columns(); ++column) row.push_back(statement.json(column));
        if (count > 0) result += ',';
        result += json_text(row);
        if (result.size() > kLongestResult)
            throw Error("ctx.query: the result is larger than 64 MB: ask for fewer columns, or for a part of the rows");
    }
    return result + fmt::format(R"(],"row_count":{}}})", count);
}

class ProviderReader {
  public:
    ProviderReader(const RunBasis& basis, WhatCame& came)
        : basis_(basis),
          plan_(basis.plan),
          before_(basis.before),
          came_(came),
          loader_(basis, file_cells_, *reading_, came.tally) {}

    void read() {
        read_after(before_.watermark);
        if (!basis_.request.dry_run) {
            look_for_last_records();
            read_twice_before_moving_on();
        }
        const bool has_learned = !basis_.request.dry_run && (is_clean() || came_.script.state);
        came_.records = has_learned ? loader_.known_records() : KnownRecords{.refused = came_.tally.refused};
        if (before_.begins_anew()) came_.records.totals = came_.proof.totals;
    }

  private:
    // One reading. What it proves replaces what the one before has proved; its rows and calls are added.
    void read_after(std::optional<Watermark> after) {
        const auto earlier = std::exchange(came_.script, {});
        ++came_.readings;
        came_.after = std::move(after);
        begin_ = beginning_after(came_.after);
        asks_again_ = begin_ && *begin_ != came_.after->value && !before_.state;
        reading_.emplace(asks_again_ ? std::optional(Reading::Overlap{*begin_, came_.after->value}) : std::nullopt);

        auto& script = came_.script = run_code();
        script.calls += earlier.calls;
        for (const auto& [status, count] : earlier.statuses) script.statuses[status] += count;
        take(std::exchange(script.records, {}));
        loader_.finish();

        came_.found = reading_->found();
        came_.cursor_moved = cursor_moved();
        came_.was_cancelled = basis_.provider.cancel.stop_requested();
        // A cancel also drops the rest of the last batch, of which the script knows nothing.
        script.complete &= !came_.was_cancelled;
        if (!script.error) script.error = hidden_failure();
        script.complete &= !script.error;
        // A dry run shows any number that may count the list, since an agent reads its answer.
        came_.proof = reading_->proof(basis_.request.dry_run ? Reading::Numbers{{"", 0}} : before_.records.totals);
        if (!script.complete) came_.proof.unanswered = 0;
        came_.stopped_early = std::nullopt;
        if (before_.begins_anew() && script.complete && !script.more_records)
            came_.stopped_early = came_.proof.open_end;
        // A remote tool that answers with a sentence in place of its list has not lost all its records.
        if (const auto& said = basis_.provider.mcp.no_list;
            said && came_.tally.fetched == 0 && before_.begins_anew() && !script.state && came_.is_complete())
            script.more_records = "the last answer held no list of records: " + *said;
    }

    bool is_clean() const { return came_.script.complete && !came_.script.error && came_.tally.key_missing == 0; }

    // Code may take a refusal for the end of its list. Some services answer 404 where a list is empty, or 304 where
    // nothing has changed, so that fails no run, but it marks no row as deleted either. What the service refuses may
    // also be the cursor alone.
    //
    // Only of a time that it can read does a run ask for what changed a little earlier, and notice another zone.
    std::optional<std::string> hidden_failure() const {
        const auto& last = came_.found.greatest_cursor;
        if (basis_.request.dry_run && plan_.mapping.cursor_is_time && last && last->is_string() &&
            cursor_to_ask_from(last->text(), {}) == last->text())
            return fmt::format(
                "`{}` is no time that a run can read: let the code emit such as 2026-12-30T05:18:29, and ask the "
                "service in its own form for what changed since `ctx.cursor`",
                last->text());
        if (!came_.script.complete || (asks_again_ && !came_.script.state)) return std::nullopt;
        const auto tells_of_list = [](int status) { return status / 100 == 2 || status == 304 || status == 404; };
        return failure_of_all_calls(came_.script.statuses, tells_of_list);
    }

    // A run that asks from a little before the last record finds that again. Otherwise the record is gone, or the
    // service does not understand the cursor, or takes it for a time of another zone, and would hide the changes of
    // some hours from each run. So the run asks from a day earlier. Where nothing has come, it goes back to a record so
    // far behind that not all since then can be gone, and at last to the start. What that misses does not count as
    // deleted, since the service may also have taken a right away.
    void look_for_last_records() {
        const bool others_came = came_.tally.fetched > 0;
        if (!is_clean() || !asks_again_ || came_.script.state || came_.found.overlaps) return;
        if (others_came && came_.script.more_records) return;
        const auto begin = *begin_;
        auto last = *came_.after;
        last.begin = cursor_to_ask_from(last.value, last.overlap + std::chrono::days(1));
        if (!others_came) last.begin = std::min(*last.begin, cursor_far_behind(begin).value_or(*last.begin));
        // What changed since has come: the next run goes on behind it, even where a day is too much for this one.
        if (const auto& cursor = came_.found.greatest_cursor) last.value = bare_text(*cursor);
        read_after(std::move(last));
        if (others_came || came_.found.greatest_cursor || !is_clean()) return;
        read_after(std::nullopt);
        const auto& greatest = came_.found.greatest_cursor;
        if (greatest && !cursor_greater(stored_cursor(begin, *greatest), *greatest)) came_.misread_cursor = begin;
    }

    std::optional<std::string> cursor_far_behind(const std::string& begin) const {
        const auto column = std::ranges::find(plan_.mapping.columns, plan_.mapping.cursor_field, &MappedColumn::path);
        if (!plan_.sealed || column == plan_.mapping.columns.end() || column->transform) return std::nullopt;
        const auto sql = fmt::format(
            "SELECT min({0}) FROM (SELECT {0} FROM {1} WHERE _connection=? AND _deleted_at IS NULL AND {0}<? "
            "ORDER BY {0} DESC LIMIT 100) HAVING count(*)>0",
            sql::ident(column->name), sql::ident(plan_.stream.target_table));
        auto db = store_reader(basis_.caller.store);
        for (auto& row : db->query(sql, basis_.run.connection, begin))
            return cursor_to_ask_from(bare_text(row.json(0)), {});
        return std::nullopt;
    }

    // Where a list may have hidden records, the next run reads the same again, from the cursor before the last one. It
    // would not where the code keeps a state, or leaves a backlog, so then this run reads twice. The rows that come
    // once more cost nothing. After a failed call it does not: code may stop there for now, at the service's limit or
    // for an export that is not ready, and a second reading would come less far.
    void read_twice_before_moving_on() {
        const auto& proof = came_.proof;
        if (!is_clean() || !moves_on(basis_, came_) || !proof.may_have_skipped || proof.unanswered > 0 ||
            proof.came_again > 0)
            return;
        const auto state = came_.script.state;
        read_after(came_.after);
        // The later one may pass over what changed during the second reading.
        if (is_clean() && proof.unanswered == 0) came_.script.state = state;
    }

    // Whether the next run would begin later than this one. A cursor passes over nothing only where the records come in
    // its order. Within one second or day, which thousands of them may share, it stays where it was.
    bool cursor_moved() {
        const auto found = reading_->found();
        if (!found.greatest_cursor || !found.is_ascending) return false;
        const auto& cursor = *found.greatest_cursor;
        return !begin_ || cursor_greater(stored_cursor(cursor_to_ask_from(bare_text(cursor), {}), cursor),
                                         stored_cursor(*begin_, cursor));
    }

    sandbox::Outcome run_code() {
        const auto& stream = plan_.stream;
        if (stream.lane == "page" && uses_session(plan_.snapshot.spec())) {
            auto outcome = run_in_page(basis_.provider, stream.code, plan_.call_budget);
            for (unsigned call = 0; call < outcome.calls; ++call) reading_->answered({}, "");
            // The page does not tell whether such a call was made again.
            for (const auto& [status, count] : outcome.statuses)
                if (status == 0 || speaks_of_this_moment(status)) reading_->asked({});
            return outcome;
        }
        const std::string whose_memory = basis_.request.scheduled ? "" : basis_.caller.person.email;
        auto options = provider_options(basis_.provider, whose_memory, &*reading_);
        options.cursor = begin_;
        options.cursor_moved = [this] { return cursor_moved(); };
        options.state = before_.state;
        options.call_budget = plan_.call_budget;
        options.dry_run = basis_.request.dry_run;
        options.query = [this](const auto& sql, const auto& parameters) { return query(sql, parameters); };
        options.sink = [this](const auto& records) { take(records); };
        return run_connector_code(stream.code, std::move(options), plan_.mapping, &file_cells_);
    }

    void take(const std::vector<std::string>& records) {
        if (basis_.request.fields) basis_.request.fields->add(records);
        loader_.add(records);
    }

    // A run can last for hours, so each query is judged by the rights and policies of its own moment. It sees all that
    // the script has emitted.
    std::string query(const std::string& sql, const std::string& parameters) {
        const auto& caller = basis_.caller;
        loader_.finish();
        const auto given = parse_json(parameters).value_or(nullptr);
        try {
            came_.sources.merge(sources_of(*store_reader(caller.store), sql));
            auto result = sql_guard_read(reader_for_code(plan_.authors, Caller(caller)),
                                         GuardedQuery{.sql = sql,
                                                      .parameters = given.is_array() ? given : Json::array(),
                                                      .answer = whole_result,
                                                      .cancel = basis_.provider.cancel});
            return result.get<std::string>();
        } catch (const Error& refusal) {
            came_.refused_for_now |= is_unfinished(refusal) && !is_beyond_limits(refusal);
            throw;
        }
    }

    const RunBasis& basis_;
    const RunPlan& plan_;
    const StreamProgress& before_;
    WhatCame& came_;
    std::optional<std::string> begin_;      // the cursor that the code gets
    bool asks_again_ = false;               // for records that an earlier run has brought
    std::optional<CellFormat> file_cells_;  // of the CSV files that the code has read
    std::optional<Reading> reading_{std::in_place};
    RecordLoader loader_;
};

}  // namespace

std::optional<std::string> beginning_after(const std::optional<Watermark>& watermark) {
    if (!watermark || watermark->begin == "") return std::nullopt;
    return watermark->begin ? *watermark->begin : cursor_to_ask_from(watermark->value, watermark->overlap);
}

void read_provider(const RunBasis& basis, WhatCame& came) { ProviderReader(basis, came).read(); }

}  // namespace tavro
