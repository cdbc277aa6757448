#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine.h"
#include "sandbox/run.h"

namespace tavro::sandbox {

// The host's side of a run's `ctx`: carries out what the script asks for and keeps the outcome.
class ScriptHost {
  public:
    ScriptHost(Engine& engine, JSContext* js, const SandboxOptions& options);

    // The argument of `run`, or an exception. `api` is the bytecode of `script_api`.
    Value make_ctx(std::string_view api);

    // The records that `run` returned. False with an exception pending.
    bool take_returned(JSValueConst returned);

    // For when the engine goes, and what it counts with it.
    void keep_share_of_records();

    // The failed call of which the code has not read the status.
    std::optional<std::string> overlooked_failure() const;

    std::string masked(const std::string& text) const;
    // What people may read of a text: masked, and cut between two characters.
    std::string shown(const std::string& text) const;
    Outcome& outcome() { return outcome_; }

  private:
    using Arguments = std::span<JSValueConst>;
    struct Function;
    static const Function functions[];

    Value given_values();
    Value host_functions();

    JSValue http(Arguments arguments);
    JSValue overlook(Arguments arguments);
    JSValue query(Arguments arguments);
    JSValue csv(Arguments arguments);
    JSValue emit(Arguments arguments);
    JSValue log(Arguments arguments);
    JSValue get_state(Arguments arguments);
    JSValue set_state(Arguments arguments);
    JSValue more_records(Arguments arguments);
    JSValue cursor_moved(Arguments arguments);
    JSValue cancelled(Arguments arguments);
    JSValue zone_offset(Arguments arguments);

    std::optional<HttpRequest> request_of(JSValueConst request);
    using Answer = HostAnswer<HttpAnswer>;
    std::vector<Answer> answers_to(const std::vector<HttpRequest>& requests);
    JSValue http_answer(const Answer& answer);
    bool add_body(JSValueConst answer, const HttpAnswer& given);
    // The JSON text that `work` of the host gives as a value; what it throws as an exception of the script.
    template <typename Work>
    JSValue host_value(const Work& work);
    bool collect(JSValueConst emitted, const RecordSink& sink);
    void hand_over(std::vector<std::string> records, const RecordSink& sink);
    JSValue parsed(const std::string& json);

    Engine& engine_;
    JSContext* js_;
    const SandboxOptions& options_;
    unsigned calls_left_;
    std::size_t emitted_ = 0;
    std::optional<std::string> overlooked_;
    Outcome outcome_;
};

}  // namespace tavro::sandbox
