#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "base/json.h"

// Long operations that go on while their caller waits for a while, or goes away and asks again. They live in memory.
namespace tavro {

// Who began a job, or asks for one.
struct JobOwner {
    std::string workspace;
    std::string person;
    // What is kept from the person at that moment, as `Caller::restrictions` gives it. A job's result can tell all that
    // its owner could see, so later it is for the same person under the same restrictions, or under none.
    std::string restrictions = {};

    bool may_ask_for_job_of(const JobOwner& owner) const {
        return workspace == owner.workspace && person == owner.person &&
               (restrictions.empty() || restrictions == owner.restrictions);
    }
};

class Job {
  public:
    // Both tokens cancel the job.
    Job(JobOwner owner, std::string label, std::stop_token server_stop, std::stop_token cancel);

    const std::string& id() const { return id_; }

    // Asks the body to stop. A job that has ended keeps its outcome.
    void cancel() { cancel_.raise(); }

    // The body's value, or its Error, as soon as there is one. When the time is up, or the job does not end soon after
    // the server's stop: an answer with the status "running" that says how to go on. `unawaited` ends the wait alone.
    Json wait(std::chrono::duration<double> longest, std::stop_token unawaited = {}) const;

  private:
    friend class JobRegistry;
    struct Outcome {
        Json value;
        std::optional<std::string> failure;
        std::size_t size = 0;  // of the value as a text
    };
    void finish(Outcome outcome);
    // Absent while the job runs.
    std::optional<std::size_t> outcome_size() const;

    const std::string id_;
    const JobOwner owner_;
    const std::string label_;
    const std::chrono::steady_clock::time_point started_;
    const std::stop_token server_stop_;
    CancelFlag cancel_;

    mutable std::mutex mutex_;
    mutable std::condition_variable_any finished_;
    std::optional<Outcome> outcome_;  // absent while the job runs
};

// Keeps a little over 200 jobs, and 64 MB of what jobs that have ended gave: beyond that, each start forgets the oldest
// of these.
class JobRegistry {
  public:
    JobRegistry(BlockingPool& pool, std::stop_token server_stop) : pool_(pool), server_stop_(std::move(server_stop)) {}

    // Is given the job's cancel flag. What it throws is the job's failure.
    using Body = std::function<Json(std::stop_token cancel)>;

    // Starts the body on the pool, as soon as its owner's share of the jobs, and that of the connector that it asks,
    // have room. Refuses once the server stops; the body is then destroyed without having run. `cancel` is for whoever
    // may end the job besides `job_cancel`.
    std::shared_ptr<Job> spawn(JobOwner owner, std::string label, Body body, std::string_view connector = "",
                               std::stop_token cancel = {});

    // A job for which the caller may not ask is refused like an unknown one.
    std::shared_ptr<Job> find(std::string_view id, const JobOwner& caller) const;

  private:
    void forget_oldest_finished();

    BlockingPool& pool_;
    const std::stop_token server_stop_;
    mutable std::mutex mutex_;
    std::map<std::string, std::shared_ptr<Job>, std::less<>> jobs_;
};

}  // namespace tavro
