#include "runs/run_jobs.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>

#include "base/text.h"
#include "connections/failures.h"
#include "connections/last_runs.h"
#include "connections/schedules.h"
#include "definitions/whole_sight.h"
#include "guard/errors.h"
#include "policy/effective.h"
#include "provider/provider_call.h"
#include "provider/providers.h"
#include "runs/run_log.h"
#include "runs/stream_run.h"

namespace tavro {

namespace {

constexpr std::size_t kRefusalCharacters = 120;
constexpr const char* kScheduler = "scheduler@local.tavro";

// A person enabled the code that the scheduler runs, so no policy binds it, whatever team lists its name.
Caller scheduler(Store& store) { return Caller::unbound(store, {.email = kScheduler, .rights = {"read", "write"}}); }

// How a scheduled run ended on one connection.
struct ConnectionRun {
    std::string connection;
    std::optional<RunResult> result = {};
    std::optional<std::string> refusal = {};  // in place of a result, or of a later run
    ScheduledEnd end = ScheduledEnd::finished;
    bool is_busy = false;         // somebody else runs the stream
    std::string_view cause = {};  // of the refusal, as in connections/last_runs.h

    std::string status() const {
        if (!refusal) return std::string(status_word(result->status));
        return fmt::format("refused: {}", first_chars(*refusal, kRefusalCharacters));
    }
};

ScheduledEnd end_of(const std::vector<ConnectionRun>& runs) {
    if (std::ranges::all_of(runs, [](const auto& run) { return run.end == ScheduledEnd::refused; }))
        return ScheduledEnd::refused;
    return std::ranges::count(runs, ScheduledEnd::cut_short, &ConnectionRun::end) > 0 ? ScheduledEnd::cut_short
                                                                                      : ScheduledEnd::finished;
}

// Names the last refusal, else the first run that was not "ok". A refusal that pauses the schedule is given whole,
// because it ends with what a person has to do. A renewed sign-in switches the schedule on again.
std::string summary_of(const std::vector<ConnectionRun>& runs) {
    if (end_of(runs) == ScheduledEnd::refused) {
        const auto& last = runs.back();
        return fmt::format("refused: {}: {} ({})", last.connection, *last.refusal,
                           last.cause == kNeedsSignIn ? "the schedule then goes on by itself"
                                                      : "afterwards, a person enables the schedule again");
    }
    std::string summary = "ok";
    for (const auto& run : runs)
        if (run.refusal || (summary == "ok" && run.status() != "ok")) summary = run.connection + ": " + run.status();
    return summary;
}

// Absent when the schedule was switched off meanwhile. A run that somebody else began is waited for, since the next
// turn of the schedule may be a day away.
std::optional<ConnectionRun> run_connection(const RunServices& services, Store& store, const StreamKey& key,
                                            const std::stop_token& cancel) {
    ConnectionRun run{key.connection};
    const RunRequest request{.key = key, .dry_run = false, .advance = true, .scheduled = true};
    try {
        const auto before = read_connection(store, key.connector, key.connection);
        run.result = run_stream(services, scheduler(store), request, cancel);
        const auto connection = read_connection(store, key.connector, key.connection);
        // Whoever has entered other secrets meanwhile waits for a run with them.
        if (connection.exists && !cancel.stop_requested() && !still_current(*store_reader(store), before))
            return run_connection(services, store, key, cancel);
        if (connection.exists) run.refusal = known_refusal(services.providers, store, connection);
        if (run.refusal) {
            // The sign-in was lost meanwhile, so no later run could begin.
            run.end = ScheduledEnd::refused;
            run.cause = kNeedsSignIn;
        } else if (run.result->cut_short) {
            run.end = ScheduledEnd::cut_short;
        }
    } catch (const SignInNeeded& refusal) {
        run.refusal = refusal.what();
        run.end = ScheduledEnd::refused;
        run.cause = kNeedsSignIn;
    } catch (const SignInOver& refusal) {
        run.refusal = refusal.what();
        run.cause = kNeedsSignIn;
    } catch (const ScheduleIsOff&) {
        return std::nullopt;
    } catch (const LastingRefusal& refusal) {
        run.refusal = refusal.what();
        run.end = ScheduledEnd::refused;
    } catch (const StreamIsBusy& busy) {
        if (!busy.by_schedule && services.running.wait_until_free(store.workspace(), key, cancel))
            return run_connection(services, store, key, cancel);
        run.refusal = busy.what();
        run.is_busy = true;
    } catch (const TemporaryFailure& failure) {
        run.refusal = failure.what();
        run.end = ScheduledEnd::cut_short;
        run.cause = kUnanswered;
    } catch (const Error& refusal) {
        run.refusal = refusal.what();
        if (is_unfinished(refusal)) run.end = ScheduledEnd::cut_short;
    }
    return run;
}

Json scheduled_run_job(const RunServices& services, Store& store, const DueSchedule& schedule,
                       const std::stop_token& cancel) {
    const auto connections = scheduled_connections(*store_reader(store), schedule.connector, schedule.stream);
    if (connections.empty()) {
        record_scheduled_run(store, schedule, kNoConnectionLeft, ScheduledEnd::refused);
        throw Error(std::string(kNoConnectionLeft));
    }
    std::vector<ConnectionRun> runs;
    for (const auto& connection : connections) {
        auto run = run_connection(services, store, {schedule.connector, schedule.stream, connection}, cancel);
        if (!run) break;
        if (!run->result && !run->is_busy && !cancel.stop_requested())
            record_refused_run(store, kScheduler, {schedule.connector, schedule.stream, connection}, *run->refusal,
                               run->cause);
        runs.push_back(std::move(*run));
    }
    if (runs.empty()) throw ScheduleIsOff();
    record_scheduled_run(store, schedule, summary_of(runs), end_of(runs));
    if (runs.back().refusal) throw Error(*runs.back().refusal);
    return run_answer(*runs.back().result);
}

std::shared_ptr<Job> start_scheduled_job(const RunServices& services, Store& store, const DueSchedule& schedule) {
    const auto label = fmt::format("{}.{} (schedule)", schedule.connector, schedule.stream);
    const auto run = [=, &store](std::stop_token cancel) {
        try {
            return scheduled_run_job(services, store, schedule, cancel);
        } catch (const db::Error& error) {
            // Nobody waits for this job, and the schedule's own row could not take the failure.
            spdlog::warn("{} in workspace {}: {}", label, store.workspace(), error.what());
            throw;
        }
    };
    return services.jobs.spawn({store.workspace(), kScheduler}, label, run, schedule.connector);
}

}  // namespace

Json connector_run(const RunServices& services, const Caller& caller, const RunRequest& request,
                   std::stop_token cancel) {
    require_right(caller.person, "write");
    const auto& key = request.key;
    const auto connector = load_connector(caller.store, key.connector);
    require_connector_whole(caller.sight(), connector);
    check_fetch_transforms(*store_reader(caller.store), stream_by_name(connector.spec, key.stream));

    const auto job = services.jobs.spawn(
        {caller.store.workspace(), caller.person.email, caller.restrictions()},
        fmt::format("{}.{}{}", key.connector, key.stream, request.dry_run ? " (dry run)" : ""),
        [=](std::stop_token stop) { return run_answer(run_stream(services, caller, request, stop)); }, key.connector,
        std::move(cancel));
    return job->wait(services.providers.settings.job_wait);
}

std::vector<std::shared_ptr<Job>> run_due_schedules(const RunServices& services, Store& store) {
    std::vector<std::shared_ptr<Job>> jobs;
    try {
        for (const auto& schedule : take_due_schedules(store))
            jobs.push_back(start_scheduled_job(services, store, schedule));
    } catch (const Error& error) {
        spdlog::warn("schedules of workspace {}: {}", store.workspace(), error.what());
    }
    return jobs;
}

}  // namespace tavro
