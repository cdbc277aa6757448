#pragma once

#include <string>
#include <string_view>

#include "engine.h"

namespace tavro::sandbox {

// Turns source code into the engine's bytecode.
//
// Scripts run in contexts that have no compiler. Theirs has a runtime of its own, which never refuses memory to it: in
// the middle of its work it would write past its buffers. It ends at its next step instead.
class Compiler {
  public:
    enum class Mode { sloppy, strict };

    // The limits hold for all that the object compiles.
    Compiler(std::size_t memory_limit, std::chrono::milliseconds time_limit, std::stop_token cancel,
             const MemoryOwner* owner = nullptr);

    // `name` is the file name that errors show. Throws ScriptError where the source does not parse or passes a limit.
    std::string compile(std::string_view source, const char* name, Mode mode = Mode::sloppy);

  private:
    Engine engine_;
    Context js_;
};

// Runs what `compile` gave and returns the value of its last statement, or an exception.
Value run_bytecode(JSContext* js, std::string_view bytecode);

}  // namespace tavro::sandbox
