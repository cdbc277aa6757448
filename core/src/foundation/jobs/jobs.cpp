#include "jobs/jobs.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <tuple>
#include <vector>

#include "base/crypto.h"
#include "base/error.h"
#include "db/memory.h"
#include "jobs/shares.h"

namespace tavro {

namespace {

constexpr std::size_t kJobsKept = 200;
constexpr std::size_t kForgottenAtOnce = 50;
constexpr std::size_t kBytesKept = 64 << 20;
// The server's stop cancels the jobs, and most end at once.
constexpr std::chrono::seconds kTimeToEnd{2};

constexpr const char* kGoesOn =
    "still running on the server (nothing is lost if you stop waiting): `job_status(job_id, wait_s)` to wait again, "
    "`job_cancel(job_id)` to stop it. What it already read is written in batches.";
constexpr const char* kEndsWithServer =
    "the server is stopping, and this job ends with it. What it already wrote stays. When the server is back, "
    "`connector_run_list` shows how far a run came, and `connector_run` runs it again.";

[[noreturn]] void refuse_unknown_job(std::string_view id) {
    throw Error(fmt::format(
        "job '{}' unknown (jobs are kept in memory: a restart of the server forgets them; `connector_run_list` keeps "
        "the runs)",
        id));
}

}  // namespace

Job::Job(JobOwner owner, std::string label, std::stop_token server_stop, std::stop_token cancel)
    : id_("job_" + random_hex(6)),
      owner_(std::move(owner)),
      label_(std::move(label)),
      started_(std::chrono::steady_clock::now()),
      server_stop_(server_stop),
      cancel_(std::move(server_stop), std::move(cancel)) {}

std::optional<std::size_t> Job::outcome_size() const {
    std::lock_guard lock(mutex_);
    return outcome_ ? std::optional(outcome_->size) : std::nullopt;
}

Json Job::wait(std::chrono::duration<double> longest, std::stop_token unawaited) const {
    const auto deadline = deadline_after(longest);
    const CancelFlag end(server_stop_, std::move(unawaited));
    std::unique_lock lock(mutex_);
    const auto ended = [&] { return outcome_.has_value(); };
    finished_.wait_until(lock, end.token(), deadline, ended);
    const bool server_stops = server_stop_.stop_requested();
    if (server_stops) finished_.wait_for(lock, kTimeToEnd, ended);
    if (outcome_) {
        if (outcome_->failure) throw Error(*outcome_->failure);
        return outcome_->value;
    }
    const auto elapsed = std::chrono::steady_clock::now() - started_;
    return {{"status", "running"},
            {"job_id", id_},
            {"label", label_},
            {"elapsed_s", std::chrono::floor<std::chrono::seconds>(elapsed).count()},
            {"note", server_stops ? kEndsWithServer : kGoesOn}};
}

void Job::finish(Outcome outcome) {
    {
        std::lock_guard lock(mutex_);
        outcome_ = std::move(outcome);
    }
    finished_.notify_all();
}

std::shared_ptr<Job> JobRegistry::spawn(JobOwner owner, std::string label, Body body, std::string_view connector,
                                        std::stop_token cancel) {
    const auto shares = job_shares(owner.workspace, owner.person, connector);
    const auto job = std::make_shared<Job>(std::move(owner), std::move(label), server_stop_, std::move(cancel));
    auto run = [job, body = std::move(body)]() mutable {
        const db::WorkFor person(job->owner_.person);
        Job::Outcome outcome;
        try {
            outcome.value = body(job->cancel_.token());
            outcome.size = json_text(outcome.value).size();
        } catch (const Error& error) {
            outcome.failure = error.what();
        } catch (const std::exception& error) {
            spdlog::error("job {}: {}", job->label_, error.what());
            outcome.failure = "internal server error";
        }
        // The body is destroyed before the end is announced, so that a waiter finds its locks and slots released.
        body = nullptr;
        job->finish(std::move(outcome));
    };
    if (server_stop_.stop_requested()) throw Error("the server is stopping: try again when it is back");
    if (!pool_.post(std::move(run), shares)) throw Error("the server cannot start a job now: try again later");

    std::lock_guard lock(mutex_);
    forget_oldest_finished();
    jobs_[job->id()] = job;
    return job;
}

void JobRegistry::forget_oldest_finished() {
    std::vector<std::tuple<std::chrono::steady_clock::time_point, std::string, std::size_t>> finished;
    std::size_t held = 0;
    for (const auto& [id, job] : jobs_) {
        if (const auto size = job->outcome_size()) {
            finished.emplace_back(job->started_, id, *size);
            held += *size;
        }
    }
    std::ranges::sort(finished);
    std::size_t surplus = jobs_.size() > kJobsKept ? kForgottenAtOnce : 0;
    for (const auto& [started, id, size] : finished) {
        if (surplus == 0 && held <= kBytesKept) break;
        jobs_.erase(id);
        held -= size;
        surplus -= surplus > 0;
    }
}

std::shared_ptr<Job> JobRegistry::find(std::string_view id, const JobOwner& caller) const {
    std::lock_guard lock(mutex_);
    const auto found = jobs_.find(id);
    if (found == jobs_.end() || !caller.may_ask_for_job_of(found->second->owner_)) refuse_unknown_job(id);
    return found->second;
}

}  // namespace tavro
