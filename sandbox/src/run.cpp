/*
 * Runs one script from source text to `Outcome`. The constructor of `Run` sets up engine, context
 * and host. `execute` then starts the limits, has `load` compile and run the top level, calls the
 * script's `run` with `ctx`, works off the promise jobs and hands the settled result to the host.
 * Failures on that path travel as `ScriptError` to `execute`, where the engine's own stop takes
 * precedence over them.
 */
#include "sandbox/run.h"

#include <vector>

#include "compiler.h"
#include "engine.h"
#include "script_api.h"
#include "script_host.h"

namespace tavro::sandbox {

namespace {

constexpr std::size_t stack_limit = 1 << 20;

class Run {
  public:
    explicit Run(const SandboxOptions& options)
        : options_(options),
          engine_(options.memory_limit, stack_limit, &options.memory),
          context_(new_context(
              engine_, {JS_AddIntrinsicBaseObjects, JS_AddIntrinsicDate, JS_AddIntrinsicRegExp, JS_AddIntrinsicJSON,
                        JS_AddIntrinsicProxy, JS_AddIntrinsicMapSet, JS_AddIntrinsicTypedArrays, JS_AddIntrinsicPromise,
                        JS_AddIntrinsicWeakRef, JS_AddIntrinsicAToB, JS_AddIntrinsicBigInt, JS_AddPerformance})),
          js_(context_.get()),
          host_(engine_, js_, options) {
        JS_SetHostPromiseRejectionTracker(engine_.runtime(), track_rejection, this);
    }

    Outcome execute(std::string_view code) {
        engine_.enter(options_.time_limit, options_.cancel);
        auto& outcome = host_.outcome();
        try {
            run_to_end(code);
        } catch (const ScriptError& error) {
            outcome.error = host_.shown(error.what());
            outcome.thrown = error.thrown;
        }
        // A stop replaces whatever error was caught, also with none: after `stop(std::nullopt)`
        // the outcome has no error and yet is not complete.
        if (engine_.stopped()) outcome.error = engine_.stop_error();
        outcome.complete = !outcome.error && !engine_.stopped();
        host_.keep_share_of_records();
        return std::move(outcome);
    }

  private:
    struct Rejection {
        Value promise;
        Value reason;
    };

    struct Program {
        Value ctx;
        Value run;
    };

    Program load(std::string_view code) {
        Compiler compiler(options_.memory_limit, options_.time_limit, options_.cancel, &options_.memory);
        // `typeof` gives undefined instead of throwing when the script declares no `run`. This is
        // compiled first but run last, once the script's top level has made its declarations.
        const auto find_run = compiler.compile("typeof run === 'function' ? run : undefined", "host");
        Value ctx = checked(host_.make_ctx(compiler.compile(script_api, "host")));
        checked(run_bytecode(js_, compiler.compile(code, script_name)));
        return {std::move(ctx), checked(run_bytecode(js_, find_run))};
    }

    void run_to_end(std::string_view code) {
        const auto [ctx, run] = load(code);
        if (JS_IsUndefined(run.get())) throw ScriptError("the code defines no function run(ctx)");
        JSValueConst argument = ctx.get();
        const Value result = checked({js_, JS_Call(js_, run.get(), JS_UNDEFINED, 1, &argument)});
        finish_jobs();
        // A stopped script may leave its promise pending for good, so its result is not looked at.
        if (!engine_.stopped() && !host_.take_returned(settled(result.get()).get())) fail();
        if (const auto failure = host_.overlooked_failure()) throw ScriptError(*failure);
    }

    Value checked(Value value) {
        if (value.failed()) fail();
        return value;
    }

    // Needs a pending exception in the engine, which it takes.
    [[noreturn]] void fail() { throw engine_.take_error(js_); }

    // Whatever the script left to its promises is done before the run ends, awaited or not, and a failure that nobody
    // looked at is the run's.
    void finish_jobs() {
        JSContext* js = nullptr;
        // The limits are looked at before each job, since jobs can queue further ones without end.
        while (!engine_.must_stop() && JS_IsJobPending(engine_.runtime())) {
            if (JS_ExecutePendingJob(engine_.runtime(), &js) < 0) fail();
        }
        if (engine_.stopped() || rejections_.empty()) return;
        // `JS_Throw` takes over the reference, hence `release`. Only the earliest rejection still
        // unhandled is told.
        JS_Throw(js_, rejections_.front().reason.release());
        fail();
    }

    Value settled(JSValueConst result) {
        const auto state = JS_PromiseState(js_, result);
        // No job is left by now that could settle it, as with `await new Promise(() => {})`.
        if (state == JS_PROMISE_PENDING) throw ScriptError("run waits for a promise that nothing settles");
        return {js_, state == JS_PROMISE_NOT_A_PROMISE ? JS_DupValue(js_, result) : JS_PromiseResult(js_, result)};
    }

    // The engine calls this with `handled` false when a promise is rejected without a handler, and
    // with true if one is attached later: `p = Promise.reject(e)` adds an entry, `p.catch(f)`
    // removes it.
    static void track_rejection(JSContext* js, JSValueConst promise, JSValueConst reason, bool handled, void* self) {
        auto& rejections = static_cast<Run*>(self)->rejections_;
        if (!handled) {
            rejections.push_back({{js, JS_DupValue(js, promise)}, {js, JS_DupValue(js, reason)}});
            return;
        }
        const auto same = [&](const Rejection& rejection) {
            // Comparing addresses is enough, because the entry's own reference keeps the promise
            // alive and its address from being used again.
            return JS_VALUE_GET_PTR(rejection.promise.get()) == JS_VALUE_GET_PTR(promise);
        };
        std::erase_if(rejections, same);
    }

    const SandboxOptions& options_;
    // The order matters: members are destroyed from the last up, so the rejections give back their
    // values before the context goes, and the context before its runtime.
    Engine engine_;
    Context context_;
    JSContext* js_;
    ScriptHost host_;
    std::vector<Rejection> rejections_;
};

}  // namespace

Outcome run_script(std::string_view code, const SandboxOptions& options) { return Run(options).execute(code); }

}  // namespace tavro::sandbox
