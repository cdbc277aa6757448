/*
 * Starts a POSIX thread with a stack of fixed size and keeps its handle until join or detach gives
 * it up. The body travels as a heap object, which the constructor owns until the start has
 * succeeded, and `run` from then on.
 */
#include "base/thread.h"

#include <fmt/format.h>

#include <cstring>
#include <memory>

#include "base/error.h"

namespace tavro {

namespace {

constexpr std::size_t kStackSize = 8 * 1024 * 1024;

using Body = std::function<void()>;

void* run(void* argument) noexcept {
    const std::unique_ptr<Body> body(static_cast<Body*>(argument));
    (*body)();
    return nullptr;
}

}  // namespace

Thread::Thread(std::function<void()> body) {
    auto owned = std::make_unique<Body>(std::move(body));
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_t handle;
    int error = pthread_attr_setstacksize(&attributes, kStackSize);
    if (error == 0) error = pthread_create(&handle, &attributes, run, owned.get());
    pthread_attr_destroy(&attributes);
    if (error != 0) throw Error(fmt::format("cannot start a thread: {}", std::strerror(error)));
    // The new thread may have deleted the body by now. release() only forgets the pointer; without
    // it the body would be deleted twice.
    owned.release();
    handle_ = handle;
}

Thread& Thread::operator=(Thread&& other) noexcept {
    // Waits for the thread held so far, whose handle would otherwise be lost.
    join();
    handle_ = std::exchange(other.handle_, std::nullopt);
    return *this;
}

void Thread::join() noexcept {
    if (handle_) pthread_join(*handle_, nullptr);
    handle_.reset();
}

void Thread::detach() noexcept {
    if (handle_) pthread_detach(*handle_);
    handle_.reset();
}

}  // namespace tavro
