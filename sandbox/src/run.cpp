#include "sandbox/run.h"

#include <algorithm>
#include <memory>
#include <new>
#include <span>
#include <system_error>
#include <thread>
#include <utility>

#include "engine.h"
#include "script_api.h"

namespace tavro::sandbox {

namespace {

constexpr std::size_t stack_limit = 1 << 20;
constexpr std::size_t record_limit = 100'000;
constexpr unsigned dry_run_calls = 2;
constexpr std::size_t parallel_calls = 10;

using Arguments = std::span<JSValueConst>;

struct Answer {
    std::string json;
    std::optional<std::string> error;
};

class Run {
  public:
    explicit Run(const SandboxOptions& options)
        : options_(options),
          call_budget_(options.dry_run ? std::min(options.call_budget, dry_run_calls) : options.call_budget),
          engine_(options.memory_limit, stack_limit),
          context_(JS_NewContext(engine_.runtime()), &JS_FreeContext),
          js_(context_.get()) {
        if (!js_) throw std::bad_alloc();
        JS_SetHostPromiseRejectionTracker(engine_.runtime(), track_rejection, this);
    }

    Outcome execute(std::string_view code) {
        engine_.enter(options_.time_limit, options_.cancelled);
        try {
            run_to_end(code);
        } catch (const ScriptError& error) {
            outcome_.error = masked(error.what());
        }
        if (engine_.stopped()) outcome_.error = engine_.stop_error();
        outcome_.complete = !outcome_.error && !engine_.stopped();
        rejections_.clear();
        return std::move(outcome_);
    }

  private:
    void run_to_end(std::string_view code) {
        const Value ctx = make_ctx();
        evaluate(std::string(code), script_name);
        const Value run = evaluate("typeof run === 'function' ? run : undefined", "host");
        if (JS_IsUndefined(run.get())) throw ScriptError("the code defines no function run(ctx)");
        JSValueConst argument = ctx.get();
        const Value result = checked(JS_Call(js_, run.get(), JS_UNDEFINED, 1, &argument));
        finish_jobs();
        take_returned(result.get());
    }

    Value evaluate(const std::string& code, const char* name) {
        return checked(JS_Eval(js_, code.c_str(), code.size(), name, JS_EVAL_TYPE_GLOBAL));
    }

    Value checked(JSValue value) {
        if (JS_IsException(value)) throw ScriptError(engine_.take_error(js_));
        return {js_, value};
    }

    // Everything that the script left to its promises is done before the run ends, awaited or not.
    void finish_jobs() {
        JSContext* js = nullptr;
        while (!engine_.must_stop() && JS_IsJobPending(engine_.runtime())) {
            if (JS_ExecutePendingJob(engine_.runtime(), &js) < 0) throw ScriptError(engine_.take_error(js_));
        }
        if (engine_.stopped()) return;
        if (!rejections_.empty()) {
            JS_Throw(js_, rejections_.front().second.release());
            throw ScriptError(engine_.take_error(js_));
        }
    }

    void take_returned(JSValueConst result) {
        const auto state = JS_PromiseState(js_, result);
        if (state == JS_PROMISE_PENDING && !engine_.stopped()) {
            throw ScriptError("run waits for a promise that nothing settles");
        }
        const Value returned(js_, state == JS_PROMISE_FULFILLED ? JS_PromiseResult(js_, result) : JS_DupValue(js_, result));
        const bool single = JS_IsObject(returned.get()) && !JS_IsFunction(js_, returned.get()) && emitted_ == 0;
        if (engine_.stopped() || (!JS_IsArray(returned.get()) && !single)) return;
        std::vector<std::string> records;
        if (!collect(returned.get(), records)) throw ScriptError(engine_.take_error(js_));
        std::ranges::move(records, std::back_inserter(outcome_.records));
    }

    // ---- ctx

    Value make_ctx() {
        const Value make = evaluate(script_api, "host");
        const Value host(js_, JS_NewObject(js_));
        add_functions(host.get());
        const Value given(js_, JS_NewObject(js_));
        const auto give = [&](const char* name, JSValue value) {
            JS_DefinePropertyValueStr(js_, given.get(), name, value, JS_PROP_C_W_E);
        };
        give("connection", new_text(js_, options_.connection));
        give("cursor", text_or_null(options_.cursor));
        give("idempotencyKey", text_or_null(options_.idempotency_key));
        give("params", text_or_null(options_.params));
        give("dryRun", JS_NewBool(js_, options_.dry_run));
        give("write", options_.write_payload ? parsed(*options_.write_payload) : JS_NULL);
        JSValueConst arguments[] = {host.get(), given.get()};
        return checked(JS_Call(js_, make.get(), JS_UNDEFINED, 2, arguments));
    }

    void add_functions(JSValueConst host) {
        static constexpr std::pair<const char*, JSValue (Run::*)(Arguments)> functions[] = {
            {"http", &Run::http},          {"query", &Run::query},       {"csv", &Run::csv},
            {"emit", &Run::emit},          {"log", &Run::log},           {"getState", &Run::get_state},
            {"setState", &Run::set_state}, {"cancelled", &Run::cancelled}};
        constexpr int padded_arguments = 3;
        const auto call = [](JSContext* js, JSValueConst, int, JSValueConst* arguments, int index, void* self) {
            auto& run = *static_cast<Run*>(self);
            if (run.engine_.must_stop()) return throw_uncatchable(js);
            return (run.*functions[index].second)(Arguments(arguments, padded_arguments));
        };
        for (int i = 0; i < static_cast<int>(std::size(functions)); ++i) {
            JSValue function = JS_NewCClosure(js_, call, functions[i].first, nullptr, padded_arguments, i, this);
            JS_DefinePropertyValueStr(js_, host, functions[i].first, function, JS_PROP_C_W_E);
        }
    }

    JSValue http(Arguments arguments) {
        std::vector<HttpRequest> requests;
        std::int64_t count = 0;
        JS_GetLength(js_, arguments[0], &count);
        for (std::int64_t i = 0; i < count; ++i) {
            const Value request(js_, JS_GetPropertyInt64(js_, arguments[0], i));
            const auto method = text_member(request.get(), "method"), path = text_member(request.get(), "path");
            const auto query = json_member(request.get(), "query"), body = json_member(request.get(), "body");
            if (!method || !path || !query || !body) return JS_EXCEPTION;
            requests.push_back({*method, *path, *query, *body});
        }
        const auto allowed = std::min<std::size_t>(requests.size(), call_budget_ - outcome_.calls);
        const bool over_budget = allowed < requests.size();
        requests.resize(allowed);
        const auto answers = host_work([&] { return answers_to(requests); });
        outcome_.calls += allowed;
        const Value list(js_, JS_NewArray(js_));
        for (std::uint32_t i = 0; i < answers->size(); ++i) {
            const JSValue answer = answer_object((*answers)[i]);
            if (JS_IsException(answer)) return answer;
            JS_DefinePropertyValueUint32(js_, list.get(), i, answer, JS_PROP_C_W_E);
        }
        if (over_budget) engine_.stop(std::nullopt);
        return engine_.must_stop() ? throw_uncatchable(js_) : JS_DupValue(js_, list.get());
    }
};

}  // namespace

Outcome run_script(std::string_view code, const SandboxOptions& options) { return Run(options).execute(code); }

}  // namespace tavro::sandbox
