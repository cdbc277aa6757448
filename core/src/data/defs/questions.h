#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/json.h"
#include "defs/question_sql.h"
#include "policy/caller.h"

// Stored questions: see question_sql.h for what one is.
namespace tavro {

// The arguments of question_define as the agent gave them. Measures are {name: SQL expression}.
struct QuestionRequest {
    std::string name;
    std::string base;
    Json measures = Json::object();
    std::vector<std::string> dimensions;
    Json params = Json::object();
    std::string unit;
    std::string description;
};
// Runs the question as the person, then saves it as its next version.
Json question_define(const Caller& caller, const QuestionRequest& request);

// Lists the questions, leaving out those that read something hidden from the person.
Json question_list(const Caller& caller);

// Recorded points stay.
Json question_drop(const Caller& caller, const std::string& name);

std::optional<QuestionDef> find_question(db::Connection& db, const std::string& name);
// Refuses an unknown name, and one that question_list leaves out, with the names of those that the person may see.
QuestionDef question_load(const Caller& caller, const std::string& name);

// One shape of a question, as question_sql.h describes them.
struct QuestionChoice {
    std::string shape = "number";
    std::vector<std::string> by;
    Json at = Json::object();
    Json params = Json::object();
};
// The answer of the guarded read. With totals, the shape "rows" also gets `total_rows` and `figures_over_these_rows`.
Json run_question(const Caller& caller, const QuestionDef& question, const QuestionChoice& choice, std::uint64_t cap,
                  bool totals = false);

}  // namespace tavro
