#pragma once

#include <stdexcept>

namespace tavro::sandbox {

// What went wrong in a script, in one sentence: its own exception with the line, or the limit that it ran into.
class ScriptError : public std::runtime_error {
  public:
    using std::runtime_error::runtime_error;
};

}  // namespace tavro::sandbox
