#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace tavro {

struct Measure {
    std::string name;
    std::string expression;  // an SQL aggregate over the rows of the base
};

// A business figure that is asked again and again. With measures, `base` is a SELECT whose rows are the things counted;
// without, it is a figure: a SELECT of one column `value`. The base may hold parameters, written ":name".
struct QuestionDef {
    std::string name;
    std::string base;
    std::vector<Measure> measures;
    std::vector<std::string> dimensions;
    Json params = Json::object();  // defaults by name
    std::string unit;
    std::int64_t version = 1;
    std::string description;

    bool is_figure() const { return measures.empty(); }
};

struct QuestionSql {
    std::string statement;
    std::string row_count;  // counts the filtered rows of the base; takes the same values
    Json values = Json::array();
};

// Everything that the question can show, as one statement with its parameters as they were written: compiled, it tells
// whether somebody may ask.
std::string question_reads(const QuestionDef& question);

// Whether a column that the question reads holds the text.
using HoldsText = std::function<bool(const std::string&)>;

// The shape is "number", "breakdown" (by at least one column) or "rows". `at` keeps the rows that have these values in
// these columns, null included. `params` go before the question's defaults. A number and its text count alike. Refuses
// what the question cannot answer, such as a date in another form than the parameter's default. Where this is no date,
// 31-08-2015 may be one or any text, which only what the question reads can tell.
QuestionSql question_sql(const QuestionDef& question, std::string_view shape, std::span<const std::string> by,
                         const Json& at, const Json& params, const HoldsText& is_held);

}  // namespace tavro
