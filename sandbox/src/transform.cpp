#include "sandbox/transform.h"

#include <cmath>
#include <new>
#include <unordered_set>
#include <vector>

#include "compiler.h"
#include "engine.h"

namespace tavro::sandbox {

namespace {

constexpr std::size_t stack_limit = 256 << 10;
// Code of the greatest length takes a tenth of this.
constexpr std::chrono::milliseconds compile_time_limit{1000};

// Freezes objects and everything that can be reached from them, so that no call can leave anything there for the next.
class Freezer {
  public:
    explicit Freezer(JSContext* js) : js_(js) {}

    void add(JSValue value) {
        if (JS_IsObject(value) && seen_.insert(JS_VALUE_GET_PTR(value)).second) {
            found_.emplace_back(js_, value);
        } else {
            JS_FreeValue(js_, value);
        }
    }

    void run() {
        for (std::size_t next = 0; next < found_.size(); ++next) {
            const JSValue object = found_[next].get();
            add_members(object);
            add(JS_GetPrototype(js_, object));
            if (JS_FreezeObject(js_, object) < 0) throw ScriptError("the sandbox could not be closed");
        }
    }

  private:
    void add_members(JSValueConst object) {
        JSPropertyEnum* names = nullptr;
        std::uint32_t count = 0;
        const int all = JS_GPN_STRING_MASK | JS_GPN_SYMBOL_MASK;
        if (JS_GetOwnPropertyNames(js_, &names, &count, object, all) < 0) throw std::bad_alloc();
        for (std::uint32_t i = 0; i < count; ++i) {
            JSPropertyDescriptor member;
            if (JS_GetOwnProperty(js_, &member, object, names[i].atom) <= 0) continue;
            add(member.value);
            add(member.getter);
            add(member.setter);
        }
        JS_FreePropertyEnum(js_, names, count);
    }

    JSContext* js_;
    std::unordered_set<void*> seen_;
    std::vector<Value> found_;
};

const MemoryOwner* owner_of(const TransformOptions& options) { return options.memory ? &*options.memory : nullptr; }

// A function that runs the code's top level and returns its `transform`.
std::string compile(std::string_view code, const TransformOptions& options) {
    Compiler compiler(options.memory_limit, compile_time_limit, options.cancel, owner_of(options));
    // Code that parses by itself cannot close the function around it.
    compiler.compile(code, script_name, Compiler::Mode::strict);
    const auto wrapped =
        "(function () {" + std::string(code) + "\nreturn typeof transform === 'function' ? transform : undefined; })";
    return compiler.compile(wrapped, script_name, Compiler::Mode::strict);
}

JSValue call_hmac(JSContext* js, JSValueConst, int, JSValueConst* arguments, int, void* function) {
    return guarded(js, [&] {
        const auto text = text_of(js, arguments[0]);
        return text ? new_text(js, (*static_cast<decltype(TransformOptions::hmac)*>(function))(*text)) : JS_EXCEPTION;
    });
}

// A closed world in which the compiled code runs. It has no compiler, clock, randomness or weak references, and all
// that scripts can reach in it is frozen. The top level of the code runs again for every value, in a function of its
// own: its variables are as new each time, which takes a thousandth of what a new world takes.
class World {
  public:
    World(const std::string& bytecode, TransformOptions& options)
        : engine_(options.memory_limit, stack_limit, owner_of(options)),
          js_(new_context(engine_, {JS_AddIntrinsicBaseObjects, JS_AddIntrinsicRegExp, JS_AddIntrinsicJSON,
                                    JS_AddIntrinsicProxy, JS_AddIntrinsicMapSet, JS_AddIntrinsicTypedArrays,
                                    JS_AddIntrinsicPromise, JS_AddIntrinsicAToB, JS_AddIntrinsicBigInt})),
          make_transform_(js_.get(), JS_UNDEFINED) {
        JSContext* js = js_.get();
        Value global(js, JS_GetGlobalObject(js));
        if (options.hmac) {
            JSValue hmac = JS_NewCClosure(js, call_hmac, "hmac", nullptr, 1, 0, &options.hmac);
            JS_DefinePropertyValueStr(js, global.get(), "hmac", hmac, 0);
        }
        remove_hidden_state(global.get());
        freeze(std::move(global));
        make_transform_ = run_bytecode(js, bytecode);
        if (make_transform_.failed()) throw engine_.take_error(js);
    }

    // Nothing of what a call did may be left: neither jobs that wait for their turn nor the traces of a sudden end.
    bool spent() { return engine_.stopped() || JS_IsJobPending(engine_.runtime()); }

    Transform::Result call(std::string_view value, std::span<const std::int64_t> arguments,
                           const TransformOptions& options) {
        JSContext* js = js_.get();
        engine_.enter(options.time_limit, options.cancel);
        const Value transform(js, JS_Call(js, make_transform_.get(), JS_UNDEFINED, 0, nullptr));
        if (transform.failed()) fail();
        if (JS_IsUndefined(transform.get())) throw ScriptError("the code defines no function transform(value)");

        const Value text(js, new_text(js, value));
        if (text.failed()) fail();
        std::vector<JSValue> values{text.get()};
        for (const auto argument : arguments) values.push_back(JS_NewInt64(js, argument));
        const Value result(js,
                           JS_Call(js, transform.get(), JS_UNDEFINED, static_cast<int>(values.size()), values.data()));
        if (result.failed() || engine_.must_stop()) fail();
        return converted(result.get());
    }

  private:
    [[noreturn]] void fail() { throw engine_.take_error(js_.get()); }

    Transform::Result converted(JSValueConst result) {
        if (JS_IsNull(result) || JS_IsUndefined(result)) return {};
        double number = 0;
        if (JS_IsNumber(result)) JS_ToFloat64(js_.get(), &number, result);
        if (!std::isfinite(number)) return {};
        // A number that a double would round leaves as the text of its digits.
        const bool rounded = JS_VALUE_GET_TAG(result) == JS_TAG_EXACT_NUMBER && std::abs(number) >= 0x1p53;
        if (JS_IsString(result) || JS_IsBigInt(result) || rounded) {
            auto text = rounded ? json_of(js_.get(), result) : text_of(js_.get(), result);
            if (!text) fail();
            return std::move(*text);
        }
        if (!JS_IsNumber(result)) throw ScriptError("transform must return a text, a number or null");
        return number;
    }

    // Members that are random, or that keep what is assigned to them although their object is frozen.
    void remove_hidden_state(JSValueConst global) {
        const std::pair<const char*, const char*> members[] = {
            {"Math", "random"}, {"Error", "prepareStackTrace"}, {"Error", "stackTraceLimit"}};
        for (const auto& [owner, name] : members) {
            const Value object(js_.get(), JS_GetPropertyStr(js_.get(), global, owner));
            const JSAtom atom = JS_NewAtom(js_.get(), name);
            if (JS_DeleteProperty(js_.get(), object.get(), atom, 0) <= 0)
                throw ScriptError("the sandbox could not be closed");
            JS_FreeAtom(js_.get(), atom);
        }
    }

    void freeze(Value global) {
        Freezer freezer(js_.get());
        freezer.add(global.release());
        // Some prototypes have no name: those of generators, iterators and asynchronous functions.
        JSClassID end = 0;
        JS_NewClassID(engine_.runtime(), &end);
        for (JSClassID id = 1; id < end; ++id) freezer.add(JS_GetClassProto(js_.get(), id));
        freezer.run();
    }

    Engine engine_;
    Context js_;
    Value make_transform_;
};

}  // namespace

class Transform::Compiled {
  public:
    Compiled(std::string_view code, TransformOptions options)
        : options_(std::move(options)), bytecode_(compile(code, options_)) {}

    Result call(std::string_view value, std::span<const std::int64_t> arguments) {
        if (world_ && world_->spent()) world_.reset();
        if (!world_) world_ = std::make_unique<World>(bytecode_, options_);
        return world_->call(value, arguments, options_);
    }

  private:
    TransformOptions options_;
    std::string bytecode_;
    std::unique_ptr<World> world_;
};

Transform::Transform(std::string_view code, TransformOptions options)
    : compiled_(std::make_unique<Compiled>(code, std::move(options))) {}

Transform::~Transform() = default;
Transform::Transform(Transform&&) noexcept = default;
Transform& Transform::operator=(Transform&&) noexcept = default;

Transform::Result Transform::operator()(std::string_view value, std::span<const std::int64_t> arguments) {
    return compiled_->call(value, arguments);
}

}  // namespace tavro::sandbox
