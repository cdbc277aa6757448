#pragma once

#include <string>
#include <string_view>

#include "engine.h"

namespace tavro::sandbox {

// Turns source code into the engine's bytecode.
//
// Scripts run in contexts that have no compiler, and theirs runs in a runtime without limits: where memory is refused
// to it in the middle of its work, it writes past its buffers. The length of the code bounds what it takes instead.
class Compiler {
  public:
    enum class Mode { sloppy, strict };

    Compiler();

    // `name` is the file name that errors show. Throws ScriptError where the source does not parse.
    std::string compile(std::string_view source, const char* name, Mode mode = Mode::sloppy);

  private:
    Engine engine_;
    Context js_;
};

// Runs what `compile` gave and returns the value of its last statement, or an exception.
Value run_bytecode(JSContext* js, std::string_view bytecode);

}  // namespace tavro::sandbox
