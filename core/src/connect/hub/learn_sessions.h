#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "hub/recording.h"

namespace tavro {

enum class LearnPhase { waiting_grant, recording, done, cancelled };

std::string_view phase_word(LearnPhase phase);

// What an agent says it understood of a demonstration.
struct NotedAction {
    std::string name, title, description, status;
};

// One demonstration of a site. Copying it copies none of the recorded texts.
struct LearnSession {
    std::string id = {};
    std::string url;   // the site's origin and "/"
    std::string site;  // its key
    std::string goal;
    std::string connector;
    LearnPhase phase = LearnPhase::waiting_grant;
    Recording recording = {};
    std::shared_ptr<const Vault> vault = std::make_shared<Vault>();
    std::vector<NotedAction> notes = {};
    std::map<std::string, int> tried = {};  // the last HTTP status of each endpoint
    std::size_t seen = 0;                   // how many gestures the agent has been shown
    std::chrono::steady_clock::time_point changed_at = {};

    bool in_progress() const { return phase == LearnPhase::waiting_grant || phase == LearnPhase::recording; }
};

// The newest 10 demonstrations of each person, in memory only. Another person's session is like a missing one: the
// functions that need one refuse with "no learning session '<id>'".
class LearnSessions {
  public:
    struct Waits {
        std::chrono::milliseconds longest{25'000};
        std::chrono::milliseconds settling{1'200};
    };
    explicit LearnSessions(Waits waits) : waits_(waits) {}

    // Gives the session its id, and gives that. Refuses while another one of the person is in progress.
    std::string add(const std::string& person, LearnSession session);

    std::optional<LearnSession> find(const std::string& person, const std::string& id);
    LearnSession learn_session_get(const std::string& person, const std::string& id);
    std::size_t count(const std::string& person);

    // The session once it is no longer in progress, or has gestures that the agent was not shown and then stayed
    // unchanged for the settling time. After the longest wait, and when the flag is raised, it is given as it is.
    LearnSession wait_for_news(const std::string& person, const std::string& id, const std::stop_token& cancel);

    // The edit runs under the lock, and must throw before it changes anything.
    void change(const std::string& person, const std::string& id, const std::function<void(LearnSession&)>& edit);

    // Applies a "rec", "phase" or "vault" message of the person's companion. One for no session of theirs is ignored.
    void take_message(const std::string& person, JsonView message);

  private:
    // These two need the lock.
    LearnSession* stored(const std::string& person, const std::string& id);
    LearnSession& required(const std::string& person, const std::string& id);

    bool change_if_stored(const std::string& person, const std::string& id,
                          const std::function<void(LearnSession&)>& edit);

    const Waits waits_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::map<std::string, std::deque<LearnSession>> by_person_;  // the oldest first
};

}  // namespace tavro
