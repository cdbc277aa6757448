#include "runs/stream_run.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <chrono>

#include "connectors/sessions.h"
#include "guard/read.h"
#include "provider/provider_call.h"
#include "runs/page_lane.h"
#include "runs/provider_binding.h"
#include "runs/record_loader.h"
#include "runs/remote_report.h"
#include "runs/run_records.h"
#include "runs/run_reports.h"
#include "runs/stream_code.h"
#include "runs/stream_rows.h"

namespace tavro {

namespace {

constexpr std::uint64_t kMostQueryRows = 2000;

// A run can last for hours, so each query is judged by the policies of its own moment.
sandbox::HostQueryFn query_callback(const Caller& caller, std::stop_token cancel) {
    return [&caller, cancel](const std::string& sql, const std::string& parameters) {
        const auto given = parse_json(parameters).value_or(nullptr);
        return json_text(
            sql_guard_read(Caller(caller), sql, given.is_array() ? given : Json::array(), kMostQueryRows, cancel));
    };
}

Json status_counts(const sandbox::Outcome& outcome) {
    Json counts = Json::object();
    for (const auto& [status, count] : outcome.statuses) counts[std::to_string(status)] = count;
    return counts;
}

// Where the earlier runs left off.
struct Progress {
    std::optional<std::string> watermark, state;
};

Progress read_progress(Store& store, const StreamKey& key) {
    auto db = store_reader(store);
    return {watermark_read(*db, key), stream_state_read(*db, key)};
}

// Owns a run's place among the running streams, its record and its tally. Nothing that can fail stands between the
// opening of the record and `execute`, which closes it on every way out.
class Run {
  public:
    Run(RunningStreams& running, const Caller& caller, const RunRequest& request, const RunPlan& plan,
        ProviderCallContext& context)
        : caller_(caller),
          store_(caller.store),
          person_(caller.person),
          request_(request),
          plan_(plan),
          context_(context),
          place_(running, store_.workspace(), request.key),
          before_(read_progress(store_, request.key)),
          run_(open_record()),
          loader_({.caller = caller,
                   .run = run_,
                   .mapping = plan.mapping,
                   .sealed = plan.sealed,
                   .dry_run = request.dry_run,
                   .mask = [&context](const std::string& text) { return redaction_values(context, text); },
                   .cancel = context.cancel}) {}

    Json execute() {
        try {
            read_provider();
            if (!request_.dry_run) keep_progress();
            const auto figures = figures_now();
            store_run_finish(store_, person_.email, run_.id, figures);
            audit(status_);
            return answer(figures);
        } catch (const std::exception& error) {
            close_as_failed(error.what());
            throw;
        }
    }

  private:
    StreamRun open_record() const {
        auto [id, started] =
            store_run_start(store_, person_.email, request_.key, plan_.snapshot.connector.version, request_.dry_run);
        return {plan_.shape, request_.key.connection, id, std::move(started)};
    }

    void read_provider() {
        outcome_ = run_code();
        loader_.write_batch(outcome_.records);
        const bool cancelled = context_.cancel.stop_requested();
        // A cancel also drops the rest of the last batch, of which the script knows nothing.
        if (cancelled) outcome_.complete = false;
        status_ = cancelled ? RunStatus::cancelled : status_of_finished_run();
    }

    sandbox::Outcome run_code() {
        const JsonView stream = plan_.stream;
        if (stream.text("lane") == "page" && uses_session(plan_.snapshot.spec()))
            return run_in_page(context_, stream.text("code"), plan_.call_budget);
        auto options = provider_options(context_);
        options.cursor = before_.watermark;
        options.state = before_.state;
        options.call_budget = plan_.call_budget;
        options.dry_run = request_.dry_run;
        options.query = query_callback(caller_, context_.cancel);
        options.sink = [this](std::vector<std::string> records) { loader_.write_batch(records); };
        return run_stream_code(stream.text("code"), std::move(options));
    }

    RunStatus status_of_finished_run() const {
        if (outcome_.error) return RunStatus::failed;
        if (loader_.tally().rejected > 0) return RunStatus::partial;
        return outcome_.complete || request_.dry_run ? RunStatus::ok : RunStatus::partial;
    }

    // Three writes of their own: what one of them saved stays when the next one fails.
    void keep_progress() {
        state_saved_ = save_state();
        watermark_outcome_ = advance_watermark();
        if (plan_.sealed) settlement_ = settle();
    }

    // A script may set its state before it hands the records over. That state would skip those that a cancel dropped.
    bool save_state() {
        if (!outcome_.state || loader_.dropped_rows()) return false;
        return save_progress([&](db::Connection& db) { store_stream_state_save(db, request_.key, *outcome_.state); });
    }

    std::optional<std::string> advance_watermark() {
        if (!request_.advance) return "NOT advanced (`advance=true` to advance it, after this check)";
        if (status_ != RunStatus::ok) return "NOT advanced: the run is incomplete, in error or has rejections";
        const auto& candidate = loader_.tally().watermark_candidate;
        if (!candidate) return std::nullopt;
        const auto text = bare_text(*candidate);
        const bool saved = save_progress([&](db::Connection& db) { store_watermark_save(db, request_.key, text); });
        return saved ? text : "NOT advanced: the connector or the connection changed during the run";
    }

    // A newer version may have made the table anew, and the connection's code may have passed to another account. This
    // run's cursor would then skip records that the table lacks.
    bool save_progress(const std::function<void(db::Connection&)>& save) {
        return with_writer(store_, person_.email, [&](db::Connection& db) {
            const auto& snapshot = plan_.snapshot;
            const bool current = still_current(db, snapshot) &&
                                 load_connector(db, request_.key.connector).version == snapshot.connector.version;
            if (current) save(db);
            return current;
        });
    }

    Json settle() {
        if (status_ != RunStatus::ok) {
            return {
                {"seen", 0},
                {"marked_deleted", 0},
                {"note", "the run is incomplete, partial, failed or cancelled: nothing was marked seen or deleted"}};
        }
        // A script with a cursor or a state may have asked only for what changed.
        const bool full_read = !before_.watermark && !before_.state && !outcome_.state;
        try {
            const auto [seen, marked_deleted] = run_rows_settle(caller_, run_, full_read);
            return {{"seen", seen}, {"marked_deleted", marked_deleted}, {"full_read", full_read}};
        } catch (const Error& error) {
            return {{"finalize_error", error.what()}};
        }
    }

    HostNetStats net_stats() const { return context_.providers.pacing.net_stats_snapshot(context_.net_key); }

    RunFigures figures_now() const {
        const auto& tally = loader_.tally();
        const auto elapsed = std::chrono::steady_clock::now() - started_;
        return {.status = status_,
                .elapsed_ms = std::chrono::floor<std::chrono::milliseconds>(elapsed).count(),
                .http_calls = outcome_.calls,
                .fetched = tally.fetched,
                .rows_written = tally.rows_written,
                .rejected = tally.rejected,
                .complete = outcome_.complete,
                .error = outcome_.error,
                .net = net_stats_json(net_before_, net_stats())};
    }

    void close_as_failed(const std::string& error) {
        auto figures = figures_now();
        figures.status = RunStatus::failed;
        figures.complete = false;
        figures.error = redaction_values(context_, error);
        try {
            store_run_finish(store_, person_.email, run_.id, figures);
        } catch (const Error& second) {
            spdlog::warn("the record of run {} stays open: {}", run_.id, second.what());
        }
        audit(RunStatus::failed);
    }

    void audit(RunStatus status) const {
        store_audit(store_, person_.email, "connector_run", status_word(status),
                    fmt::format("{}.{} dry={}", request_.key.connector, request_.key.stream, request_.dry_run));
    }

    Json answer(const RunFigures& figures) const {
        const auto& tally = loader_.tally();
        const auto strategy = JsonView(plan_.stream)["batching"].text("strategy");
        Json answer = {
            {"connector", request_.key.connector},
            {"stream", request_.key.stream},
            {"connection", request_.key.connection},
            {"version", plan_.snapshot.connector.version},
            {"dry_run", request_.dry_run},
            {"status", status_word(status_)},
            {"run_id", run_.id},
            {"http_calls", outcome_.calls},
            {"http_statuses", status_counts(outcome_)},
            {"fetched", tally.fetched},
            {"rows_written", tally.rows_written},
            {"rejected", tally.rejected},
            {"rejects_sample", tally.rejects_sample},
            {"complete", outcome_.complete},
            {"watermark_used", before_.watermark ? Json(*before_.watermark) : Json()},
            {"watermark_candidate", tally.watermark_candidate.value_or(nullptr)},
            {"mapping_never_matched", mapping_never_matched(plan_.mapping, tally.mapping_misses, tally.fetched)},
            {"elapsed_ms", figures.elapsed_ms},
            {"net", figures.net},
            {"efficiency", efficiency_report(tally.fetched, outcome_.calls, strategy)}};
        add_remarks(answer);
        return answer;
    }

    // The members that only some answers have.
    void add_remarks(Json& answer) const {
        if (outcome_.error) answer["error"] = *outcome_.error;
        if (!settlement_.is_null()) answer["sealed_table"] = settlement_;
        if (!outcome_.log.empty()) answer["code_log"] = shown_log(outcome_);
        if (plan_.snapshot.spec().text("kind") == "mcp") {
            answer["untrusted"] = true;
            answer["rejects_sample"] = json_shorten(loader_.tally().rejects_sample);
        }
        if (request_.dry_run) {
            answer["note"] =
                "DRY RUN: nothing is written (rolled back). At most 2 HTTP calls: `complete: false` is normal here.";
            return;
        }
        if (state_saved_) answer["state_saved"] = true;
        if (!outcome_.complete) {
            answer["written_before_stop"] =
                "what was read before the stop IS written (batches); only the watermark stays behind";
        } else if (watermark_outcome_) {
            answer["watermark"] = *watermark_outcome_;
        }
    }

    const Caller& caller_;
    Store& store_;
    const Person& person_;
    const RunRequest& request_;
    const RunPlan& plan_;
    ProviderCallContext& context_;

    // In this order: the progress is read only once no other run of the stream can still move it.
    const RunningStreams::Place place_;
    const Progress before_;
    const StreamRun run_;
    const std::chrono::steady_clock::time_point started_ = std::chrono::steady_clock::now();
    const HostNetStats net_before_ = net_stats();
    RecordLoader loader_;

    sandbox::Outcome outcome_;
    RunStatus status_ = RunStatus::failed;  // a real run is "ok" only when it is complete
    bool state_saved_ = false;
    std::optional<std::string> watermark_outcome_;
    Json settlement_;
};

std::shared_ptr<ProviderCallContext> sign_in(Providers& providers, Store& store, const RunPlan& plan,
                                             std::stop_token cancel) {
    try {
        return connection_credentials(providers, store, plan.snapshot, std::move(cancel));
    } catch (const CredentialsRefused& refusal) {
        throw LastingRefusal(refusal.what());
    }
}

}  // namespace

Json run_stream(const RunServices& services, const Caller& caller, const RunRequest& request, std::stop_token cancel) {
    const auto plan = plan_run(caller.store, request);
    const auto context = sign_in(services.providers, caller.store, plan, std::move(cancel));
    Json answer = Run(services.running, caller, request, plan, *context).execute();
    if (plan.snapshot.spec().text("kind") == "mcp") report_remote_run(*context, answer);
    return answer;
}

}  // namespace tavro
