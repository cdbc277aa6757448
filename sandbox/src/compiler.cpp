#include "compiler.h"

#include <fmt/format.h>

#include <utility>

#include "sandbox/error.h"

namespace tavro::sandbox {

namespace {

constexpr std::size_t longest_code = 1'000'000;
constexpr std::size_t stack_limit = 256 << 10;

}  // namespace

Compiler::Compiler(std::size_t memory_limit, std::chrono::milliseconds time_limit, std::stop_token cancel,
                   const MemoryOwner* owner)
    : engine_(memory_limit, stack_limit, owner, Engine::Surplus::granted),
      js_(new_context(engine_, {JS_AddIntrinsicBaseObjects, JS_AddIntrinsicEval, JS_AddIntrinsicRegExp})) {
    engine_.enter(time_limit, std::move(cancel));
}

std::string Compiler::compile(std::string_view source, const char* name, Mode mode) {
    if (source.size() > longest_code) {
        throw ScriptError(fmt::format("the code is longer than {} characters", longest_code));
    }
    const int flags =
        JS_EVAL_TYPE_GLOBAL | JS_EVAL_FLAG_COMPILE_ONLY | (mode == Mode::strict ? JS_EVAL_FLAG_STRICT : 0);
    const std::string terminated(source);
    const Value program(js_.get(), JS_Eval(js_.get(), terminated.c_str(), terminated.size(), name, flags));
    std::string bytecode;
    if (!program.failed()) {
        std::size_t size = 0;
        std::uint8_t* bytes = JS_WriteObject(js_.get(), &size, program.get(), JS_WRITE_OBJ_BYTECODE);
        if (bytes) bytecode.assign(reinterpret_cast<char*>(bytes), size);
        js_free(js_.get(), bytes);
    }
    // The compiler may reach its end although it should have stopped.
    if (bytecode.empty() || engine_.must_stop()) throw engine_.take_error(js_.get());
    return bytecode;
}

Value run_bytecode(JSContext* js, std::string_view bytecode) {
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(bytecode.data());
    const JSValue program = JS_ReadObject(js, bytes, bytecode.size(), JS_READ_OBJ_BYTECODE);
    return {js, JS_IsException(program) ? program : JS_EvalFunction(js, program)};
}

}  // namespace tavro::sandbox
