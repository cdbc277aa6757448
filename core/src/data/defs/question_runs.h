#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"
#include "defs/questions.h"

namespace tavro {

struct QuestionRun {
    std::string name;
    QuestionChoice choice;
    std::uint64_t limit = 200;
    bool record = false;  // also keeps the result as a dated point
    // {parameter: [values]}: the number for each value of one parameter, in place of one run. Null for one run.
    Json each = nullptr;
};
// The answer with the question's version, unit and the freshness of its sources.
Json question_run(const Caller& caller, const QuestionRun& run);

// The recorded points, newest first. A caller who does not see everything gets only their own, and under access
// policies only those recorded under the same ones. Other points may come from data that they may not see, or from an
// earlier SQL of the question.
Json question_history(const Caller& caller, const std::string& name, std::int64_t limit);

}  // namespace tavro
