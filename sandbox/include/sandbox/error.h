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

// The host's call to the provider failed, although an answer came. The script gets the text, and the outcome counts the
// answer's status.
class AnsweredFailure : public std::runtime_error {
  public:
    AnsweredFailure(const std::string& text, int status) : std::runtime_error(text), status(status) {}
    const int status;
};

}  // namespace tavro::sandbox
