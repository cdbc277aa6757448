#pragma once

#include <stdexcept>
#include <string>
#include <utility>

namespace tavro::sandbox {

// What went wrong in a script, in one sentence: its own exception with the line, or the limit that it ran into.
class ScriptError : public std::runtime_error {
  public:
    explicit ScriptError(const std::string& sentence) : ScriptError(sentence, sentence) {}
    ScriptError(const std::string& sentence, std::string thrown)
        : std::runtime_error(sentence), thrown(std::move(thrown)) {}

    // For whoever judges the error: what the script threw, with its `status` and `code`, and without the line.
    std::string thrown;
};

}  // namespace tavro::sandbox
