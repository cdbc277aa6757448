#include "defs/question_sql.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/error.h"
#include "base/text.h"
#include "db/sql.h"

namespace tavro {

namespace {

// An SQL text whose ":name" parameters became "?1", "?2" and so on; the names stand in the order of their numbers.
struct NumberedSql {
    std::string sql;
    std::vector<std::string> names;
};

std::size_t number_of(std::vector<std::string>& names, std::string_view name) {
    const auto known = std::ranges::find(names, name);
    const auto index = static_cast<std::size_t>(known - names.begin());
    if (known == names.end()) names.emplace_back(name);
    return index + 1;
}

// Quoted text stays as it is, and so does "::".
NumberedSql number_parameters(std::string_view sql) {
    NumberedSql numbered;
    char quote = 0;
    for (std::size_t at = 0; at < sql.size(); ++at) {
        const char c = sql[at];
        if (quote) {
            if (c == quote) quote = 0;
        } else if (c == '\'' || c == '"') {
            quote = c;
        } else if (c == ':' && (at == 0 || sql[at - 1] != ':')) {
            const auto name = sql::leading_word(sql.substr(at + 1));
            if (!name.empty()) {
                numbered.sql += fmt::format("?{}", number_of(numbered.names, name));
                at += name.size();
                continue;
            }
        }
        numbered.sql += c;
    }
    return numbered;
}

Json parameter_values(const std::vector<std::string>& names, const Json& given, const Json& defaults) {
    Json values = Json::array();
    for (const auto& name : names) {
        const Json& source = given.contains(name) ? given : defaults;
        if (!source.contains(name)) {
            throw Error(fmt::format(
                "parameter ':{}' has no value (give it in `params`, or a default when defining). Parameters of this "
                "definition: {}",
                name, join(names, ", ")));
        }
        values.push_back(source[name]);
    }
    return values;
}

std::string dimension(std::string_view name) { return sql::plain_column_ident(name, "dimension"); }

// " WHERE "a" IS ? AND "b" IS ?", so that null finds the rows without a value.
std::string filter(const Json& at) {
    std::string text;
    for (const auto& [name, value] : at.items())
        text += (text.empty() ? " WHERE " : " AND ") + dimension(name) + " IS ?";
    return text;
}

std::string measure_list(const QuestionDef& question) {
    std::vector<std::string> items;
    for (const auto& measure : question.measures)
        items.push_back(measure.expression + " AS " + sql::ident(measure.name));
    return join(items, ", ");
}

// The pieces from which every shape is made.
struct Composition {
    const QuestionDef& question;
    std::span<const std::string> by;
    std::string figure;  // the base as a statement of its own
    std::string with;    // the base as a common table expression
    std::string from;    // from the base, filtered
    bool filtered;
};

constexpr const char* kFigureHasNoBreakdown =
    "this question is a figure (no row base): it answers `number` only. "
    "Redefine it with `base` and `measures` to get a breakdown and its rows.";
constexpr const char* kFigureHasNoRows =
    "this question is a figure (no row base): it has no rows to show. "
    "Redefine it with `base` (one row per thing counted) and `measures` to get the number AND its rows.";

std::string number_statement(const Composition& c) {
    if (c.question.is_figure()) {
        if (c.filtered) throw Error(kFigureHasNoBreakdown);
        return c.figure;
    }
    return fmt::format("{} SELECT count(*) AS \"rows_in_base\", {}{}", c.with, measure_list(c.question), c.from);
}

std::string breakdown_statement(const Composition& c) {
    if (c.question.is_figure()) throw Error(kFigureHasNoBreakdown);
    if (c.by.empty())
        throw Error("`by` is required for a breakdown: the columns to group by (dimensions of the question)");
    std::vector<std::string> columns;
    for (const auto& name : c.by) columns.push_back(dimension(name));
    return fmt::format("{0} SELECT {1}, count(*) AS \"rows_in_base\", {2}{3} GROUP BY {1} ORDER BY {1}", c.with,
                       join(columns, ", "), measure_list(c.question), c.from);
}

std::string rows_statement(const Composition& c) {
    if (c.question.is_figure()) throw Error(kFigureHasNoRows);
    return c.with + " SELECT *" + c.from;
}

struct Shape {
    std::string_view name;
    std::string (*statement)(const Composition&);
};

constexpr std::array<Shape, 3> kShapes = {{
    {"number", number_statement},
    {"breakdown", breakdown_statement},
    {"rows", rows_statement},
}};

}  // namespace

std::string question_reads(const QuestionDef& question) {
    if (question.is_figure()) return question.base;
    auto items = measure_list(question);
    // The column is qualified with the base, because SQLite takes an unknown bare name in double quotes for a text.
    for (const auto& name : question.dimensions) items += ", base." + sql::ident(name);
    return fmt::format("WITH base AS ({}\n) SELECT {} FROM base", question.base, items);
}

QuestionSql question_sql(const QuestionDef& question, std::string_view shape, std::span<const std::string> by,
                         const Json& at, const Json& params) {
    const auto numbered = number_parameters(question.base);
    auto values = parameter_values(numbered.names, params, question.params);
    for (const auto& [name, value] : at.items()) values.push_back(value);

    // A base may end in a comment, which must not swallow the bracket.
    const Composition composition = {
        .question = question,
        .by = by,
        .figure = numbered.sql,
        .with = "WITH base AS (" + numbered.sql + "\n)",
        .from = " FROM base" + filter(at),
        .filtered = !at.empty(),
    };
    const auto found = std::ranges::find(kShapes, shape, &Shape::name);
    if (found == kShapes.end()) throw Error("shape: number | breakdown | rows");
    return {found->statement(composition), composition.with + " SELECT count(*)" + composition.from, std::move(values)};
}

}  // namespace tavro
