#pragma once

#include <cstddef>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "base/json.h"
#include "imports/cells.h"

namespace tavro {

// One thing that is wrong with a line of a file.
struct LineFault {
    std::string subject;  // "column day: "; empty for the line itself
    CellRefusal refusal;

    std::string text() const { return subject + refusal.text(); }
};

// The lines of a file that cannot be imported, and everything that is wrong with them.
class Rejects {
  public:
    void add(std::size_t line, const std::vector<LineFault>& faults);

    std::size_t count() const { return count_; }
    // The first lines with their reasons: [{line, reason}].
    const Json& sample() const { return sample_; }
    // Each kind of fault in each column, with its first cell and its lines: [{reason, lines: "2-5, 9"}].
    Json reasons() const;
    // The same as a sentence, with the question.
    std::string text() const;
    // Asks which of the refused cells stand for no value; empty where each has a digit above 0, as what is meant for a
    // number or date has.
    std::string question() const;

  private:
    struct Group {
        LineFault first;
        std::size_t lines = 0;
        std::vector<std::pair<std::size_t, std::size_t>> ranges = {};  // the first of them, from line to line
    };
    static std::string lines_text(const Group& group);

    std::size_t count_ = 0;
    Json sample_ = Json::array();
    std::vector<Group> groups_;
    std::map<std::string, std::size_t> words_;  // the refused cells to ask for, and how often each stands there
};

}  // namespace tavro
