#include "sign_in/session_saver.h"

#include <spdlog/spdlog.h>

#include "sign_in/sessions.h"
#include "store/registry.h"

namespace tavro {

namespace {
constexpr std::size_t kMostUnsaved = 64;
}

void SessionSaver::save(const std::string& workspace, const std::string& person, const std::string& host) {
    std::unique_lock lock(mutex_);
    saved_.wait(lock, [&] { return unsaved_ < kMostUnsaved; });
    if (!thread_.post([=, this] { save_now(workspace, person, host); }))
        throw Error("no thread is left to store a shared session");
    ++unsaved_;
}

void SessionSaver::wait_until_saved() {
    std::unique_lock lock(mutex_);
    saved_.wait(lock, [&] { return unsaved_ == 0; });
}

std::optional<SessionSaver::Failure> SessionSaver::last_failure() {
    const std::lock_guard lock(mutex_);
    return last_failure_;
}

void SessionSaver::save_now(const std::string& workspace, const std::string& person, const std::string& host) {
    std::optional<Failure> failure;
    try {
        Store& store = registry_.workspace(workspace);
        save_shared_session(live_, {store, stored_person(store, person)}, host);
    } catch (const std::exception& error) {
        spdlog::warn("a session shared for {} is not stored: {}", host, error.what());
        failure = {workspace, host, error.what()};
    }
    const std::lock_guard lock(mutex_);
    last_failure_ = std::move(failure);
    --unsaved_;
    saved_.notify_all();
}

}  // namespace tavro
