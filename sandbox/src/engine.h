#pragma once

#include <quickjs.h>

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <exception>
#include <initializer_list>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>

#include "base/memory_shares.h"
#include "sandbox/error.h"

namespace tavro::sandbox {

// The file name under which scripts are compiled; errors find their line by it.
constexpr const char* script_name = "script";

// Owns one reference to a value of the engine.
class Value {
  public:
    Value(JSContext* js, JSValue value) : js_(js), value_(value) {}
    Value(Value&& other) noexcept : js_(other.js_), value_(other.release()) {}
    Value& operator=(Value&& other) noexcept {
        std::swap(js_, other.js_);
        std::swap(value_, other.value_);
        return *this;
    }
    ~Value() { JS_FreeValue(js_, value_); }

    JSValue get() const { return value_; }
    JSValue release() { return std::exchange(value_, JS_UNDEFINED); }
    bool failed() const { return JS_IsException(value_); }

  private:
    JSContext* js_;
    JSValue value_;
};

// Counts the computing time of a script: what the wall clock says without the stretches in which the host was at work,
// but never more than the thread computed, so that a busy machine ends no script.
class ComputingTime {
  public:
    using Clock = std::chrono::steady_clock;

    void start(Clock::duration limit);
    void pause() { paused_ = Clock::now(); }
    // `computed` is what the host computed for the script meanwhile: it counts as the script's own.
    void resume(Clock::duration computed = {}) { next_look_ += Clock::now() - paused_ - computed; }
    bool over();

  private:
    Clock::duration limit_{};
    Clock::duration started_{};  // on the thread's own clock
    Clock::time_point paused_{};
    Clock::time_point next_look_ = Clock::time_point::max();
};

// A runtime with its limits. Whatever passes one of them ends, and the script can catch none of it.
class Engine {
  public:
    // What the engine gets when it asks for memory beyond the limit. What is granted still ends the script, at the next
    // look at the limits.
    enum class Surplus { refused, granted };

    // What the script holds counts towards the owner's share, if there is one.
    Engine(std::size_t memory_limit, std::size_t stack_limit, const MemoryOwner* owner = nullptr,
           Surplus surplus = Surplus::refused);
    ~Engine();
    Engine(const Engine&) = delete;
    Engine& operator=(const Engine&) = delete;

    JSRuntime* runtime() { return runtime_; }
    ComputingTime& time() { return time_; }

    // Before the host calls into the engine: stack and time are counted from here.
    void enter(std::chrono::milliseconds time_limit, std::stop_token cancel = {});

    // Ends the script at its next step. Without an error the end is in order.
    void stop(std::optional<std::string> error);
    bool stopped() const { return stopped_; }
    const std::optional<std::string>& stop_error() const { return stop_error_; }

    // Before the script, or the host for it, takes so much more: waits until its owner's share has room for that.
    void await_room(std::size_t size);
    // Memory that the host holds for the script counts like the script's own.
    void hold(std::size_t size);
    void release(std::size_t size);
    std::size_t memory_left() const { return memory_limit_ - std::min(memory_used_, memory_limit_); }

    static Engine& of(JSContext* js) { return *static_cast<Engine*>(JS_GetRuntimeOpaque(JS_GetRuntime(js))); }

    // Looks at the clock and at the cancel flag.
    bool must_stop();

    // What ended the script, in one sentence; takes the pending exception.
    ScriptError take_error(JSContext* js);

  private:
    struct Memory;  // the functions through which the engine gets its memory
    // Stands in front of each piece of that memory.
    struct alignas(std::max_align_t) Block {
        Block *previous, *next;
    };

    void stop_for_memory();
    bool exceeds_share(std::size_t size) const;

    std::size_t memory_limit_;
    Surplus surplus_;
    std::size_t memory_used_ = 0;
    std::unique_ptr<HeldShare> share_;
    std::int64_t most_held_ = 0;
    std::chrono::milliseconds time_limit_{};
    std::stop_token cancel_;
    ComputingTime time_;
    bool stopped_ = false;
    std::optional<std::string> stop_error_;
    Block blocks_{&blocks_, &blocks_};  // a ring of all pieces, through this one
    JSRuntime* runtime_;
};

// Memory that the host holds for the script as long as this lives.
class HeldMemory {
  public:
    explicit HeldMemory(Engine& engine, std::size_t size = 0) : engine_(engine) { add(size); }
    ~HeldMemory() { engine_.release(size_); }
    HeldMemory(const HeldMemory&) = delete;
    HeldMemory& operator=(const HeldMemory&) = delete;

    void add(std::size_t size) {
        engine_.hold(size);
        size_ += size;
    }
    // Where that is more, it is still to be taken.
    void resize(std::size_t size) {
        if (size > size_) {
            engine_.await_room(size - size_);
            return add(size - size_);
        }
        engine_.release(size_ - size);
        size_ = size;
    }

  private:
    Engine& engine_;
    std::size_t size_ = 0;
};

using Context = std::unique_ptr<JSContext, decltype(&JS_FreeContext)>;

// A context with the given parts of the language.
Context new_context(Engine& engine, std::initializer_list<int (*)(JSContext*)> parts);

JSValue throw_error(JSContext* js, std::string_view message);
// Ends a script that was stopped: it cannot catch this.
JSValue throw_uncatchable(JSContext* js);

JSValue new_text(JSContext* js, std::string_view text);

// UTF-8, with U+FFFD for halves of surrogate pairs. Absent when the conversion threw.
std::optional<std::string> text_of(JSContext* js, JSValueConst value);

// Absent for what has no JSON text (undefined, functions) and, with an exception pending, when the conversion threw.
std::optional<std::string> json_of(JSContext* js, JSValueConst value, JSValueConst replacer = JS_UNDEFINED);

// For functions that the engine calls: nothing may be thrown through its frames.
template <typename Work>
JSValue guarded(JSContext* js, const Work& work) {
    try {
        return work();
    } catch (const std::exception& error) {
        return throw_error(js, error.what());
    }
}

// What a function of the host gave, or what it threw.
template <typename Given>
struct HostAnswer {
    Given value = {};
    std::optional<std::string> error = {};
    int status = 0;  // of an AnsweredFailure
};

template <typename Work>
auto ask_host(const Work& work) -> HostAnswer<decltype(work())> {
    try {
        return {work(), std::nullopt};
    } catch (const AnsweredFailure& failure) {
        return {{}, failure.what(), failure.status};
    } catch (const std::exception& error) {
        return {{}, error.what()};
    }
}

}  // namespace tavro::sandbox
