/*
 * Defines, lists, runs and drops saved questions: a base SELECT with named measures over it, or a
 * single figure when there are no measures. A definition is checked, run once for the person who
 * defines it, and saved only if that works. Running turns the question and the caller's choice
 * into SQL and sends it through sql_guard_read in the person's name. VisibleQuestions keeps
 * questions on hidden tables out of lists and error messages.
 */
#include "defs/questions.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "db/sql.h"
#include "defs/select.h"
#include "guard/read.h"
#include "store/dependencies.h"

namespace tavro {

namespace {

// The fallback gives both the default and the expected type: with an object as `otherwise`, a
// stored array is treated like text that does not parse. Callers can then iterate over the result
// without checking it.
Json stored_json(std::string_view text, const Json& otherwise) {
    const auto value = parse_json(text);
    return value && value->type() == otherwise.type() ? *value : otherwise;
}

std::vector<Measure> measures_of(const Json& object) {
    std::vector<Measure> measures;
    for (const auto& [name, expression] : object.items())
        if (expression.is_string()) measures.push_back({name, expression.get<std::string>()});
    return measures;
}

// Which questions a person may know of: a base that names a hidden table, or a view of one, hides the question.
class VisibleQuestions {
  public:
    VisibleQuestions(db::Connection& db, const Person& person) {
        // An entry such as `orders.amount` adds `orders`, and an entry without a dot is taken
        // whole. One hidden column is therefore enough to hide the questions that name its table.
        for (const auto& entry : hidden_matviews(db, person).hidden)
            hidden_.insert(ascii_lower(entry.substr(0, entry.find('.'))));
    }
    bool contains(std::string_view base) const {
        // With nothing hidden, the base need not be split into words.
        if (hidden_.empty()) return true;
        const auto words = sql::words(base);
        return std::ranges::none_of(words, [&](const auto& word) { return hidden_.contains(word); });
    }

  private:
    std::set<std::string> hidden_;
};

// Lists only the questions that the person may know of. visible_question uses the same refusal for
// a hidden question, so the answer does not tell it apart from one that does not exist.
[[noreturn]] void refuse_unknown(db::Connection& db, const VisibleQuestions& visible, const std::string& name) {
    std::vector<std::string> names;
    for (auto& row : db.query("SELECT name, base FROM _tavro_questions ORDER BY name"))
        if (visible.contains(row.view(1))) names.push_back(row.text(0));
    throw Error(
        fmt::format("question '{}' unknown. Questions: {}.", name, names.empty() ? "none yet" : join(names, ", ")));
}

std::optional<QuestionDef> find_question(db::Connection& db, const std::string& name) {
    for (auto& row : db.query("SELECT base, measures, dimensions, params, coalesce(unit,''), version, "
                              "coalesce(description,'') FROM _tavro_questions WHERE name=?",
                              name)) {
        return QuestionDef{.name = name,
                           .base = row.text(0),
                           .measures = measures_of(stored_json(row.view(1), Json::object())),
                           .dimensions = stored_text_list(row.view(2)),
                           .params = stored_json(row.view(3), Json::object()),
                           .unit = row.text(4),
                           .version = row.integer(5),
                           .description = row.text(6)};
    }
    return std::nullopt;
}

void check_measure(const std::string& name, const Json& expression) {
    constexpr std::size_t kLongestMeasure = 300;
    sql::check_object_name(name, "measure");
    const auto text = expression.is_string() ? expression.get<std::string>() : "";
    const auto has = [&](std::string_view part) { return text.find(part) != text.npos; };
    // The marks are refused anywhere in the text, even inside a quoted value, so `sum(note =
    // 'a;b')` is not accepted. An expression of exactly 300 characters still is.
    if (text.empty() || text.size() > kLongestMeasure || has(";") || has("--") || has("/*")) {
        throw Error(
            fmt::format("measure `{}` is not accepted: one SQL expression (e.g. sum(amount), count(*), avg(x)), at "
                        "most 300 characters, no ';' or comments",
                        text));
    }
}

// The question that the request describes, its SQL not tried yet.
QuestionDef checked_question(const QuestionRequest& request) {
    // The first check that fails throws, so the caller learns of one fault at a time. The measures
    // must be checked before measures_of, which silently skips whatever is not a string.
    sql::check_object_name(request.name, "question");
    auto base = single_select(request.base, "`base`");
    for (const auto& [name, expression] : request.measures.items()) check_measure(name, expression);
    for (const auto& dimension : request.dimensions) sql::plain_column_ident(dimension, "dimension");
    // The base is the text that single_select gave back, not the one in the request. The version
    // is left out, because save_question works it out.
    return {.name = request.name,
            .base = std::move(base),
            .measures = measures_of(request.measures),
            .dimensions = request.dimensions,
            .params = request.params,
            .unit = request.unit,
            .description = request.description};
}

void require_value_column(const Json& answer) {
    const Json& columns = answer.at("columns");
    if (std::ranges::find(columns, "value") != columns.end()) return;
    throw Error(
        "without `measures`, the SQL is a figure and must return a numeric column named `value` (e.g. SELECT "
        "sum(amount) AS value …). Better: give `base` (one row per thing counted) and `measures` {name: 'sum(amount)'} "
        "so the question also shows its rows.");
}

// Gives the version that it was saved as.
std::int64_t save_question(db::Connection& db, const Person& person, const QuestionDef& question,
                           const Json& measures) {
    const auto replaced = db.find<std::int64_t>("SELECT version FROM _tavro_questions WHERE name=?", question.name);
    // A new question gets version 1, and one stored as version 3 becomes version 4. Dropping a
    // question deletes its row, so the count starts again at 1 when the name is defined anew.
    const auto version = replaced.value_or(0) + 1;
    // REPLACE removes the old row and inserts a new one, so a column missing from this list would
    // fall back to its default. For a figure, a null takes the place of the measures, and
    // question_list tells the kind by it.
    db.run(
        "INSERT OR REPLACE INTO "
        "_tavro_questions(name,base,measures,dimensions,params,description,unit,version,updated_at,"
        "updated_by) VALUES(?,?,?,?,?,?,?,?,datetime('now'),?)",
        question.name, question.base, question.is_figure() ? Json() : measures, text_list_json(question.dimensions),
        question.params, question.description, question.unit, version, person.email);
    record_dependencies(db, {"question", question.name}, question.base);
    return version;
}

}  // namespace

// Finds the question whether or not its base names something hidden; visible_question adds that
// test. Only the list of names in the refusal is filtered here.
QuestionDef question_load(db::Connection& db, const Person& person, const std::string& name) {
    auto question = find_question(db, name);
    if (!question) refuse_unknown(db, VisibleQuestions(db, person), name);
    return *std::move(question);
}

QuestionDef visible_question(db::Connection& db, const Person& person, const std::string& name) {
    auto question = question_load(db, person, name);
    const VisibleQuestions visible(db, person);
    if (!visible.contains(question.base)) refuse_unknown(db, visible, name);
    return question;
}

Json run_question(Store& store, const Person& person, const QuestionDef& question, const QuestionChoice& choice,
                  std::uint64_t cap, bool totals) {
    // The statement, its count of rows and the values bound to both come from one call, so the two
    // reads below agree on the parameters.
    const auto sql = question_sql(question, choice.shape, choice.by, choice.at, choice.params);
    Json answer = sql_guard_read(store, person, sql.statement, sql.values, cap);
    if (totals && choice.shape == "rows") {
        answer["total_rows"] = first_cell(sql_guard_read(store, person, sql.row_count, sql.values, 1));
        // Keeps `at` and `params` but leaves out the shape and `by`, so the measures come back as
        // one set of figures instead of a breakdown.
        const QuestionChoice number = {.at = choice.at, .params = choice.params};
        answer["figures_over_these_rows"] = first_row_object(run_question(store, person, question, number, 1));
    }
    return answer;
}

Json question_define(Store& store, const Person& person, const QuestionRequest& request) {
    constexpr int kTriedRows = 5;
    require_right(person, "schema");
    const auto question = checked_question(request);
    // Runs before anything is written, so SQL that fails, or that this person may not read, throws
    // here and leaves an existing question of that name as it was.
    Json tried = run_question(store, person, question, {}, kTriedRows);
    // A figure has no measures to name its result, so its number has to be found under the column
    // name `value`.
    if (question.is_figure()) require_value_column(tried);

    const auto version = with_writer(
        store, person.email, [&](db::Connection& db) { return save_question(db, person, question, request.measures); });
    store_audit(store, person.email, "question_define", "ok", question.name);
    return {{"question", question.name},
            {"version", version},
            {"replaced", version > 1},
            {"kind", question.is_figure() ? "figure (number only)" : "base + measures (number, breakdown, rows)"},
            {"tried", std::move(tried)}};
}

Json question_list(Store& store, const Person& person) {
    require_right(person, "read");
    auto db = store_reader(store);
    const VisibleQuestions visible(*db, person);
    Json questions = Json::array();
    for (auto& row :
         db->query("SELECT name, coalesce(description,''), coalesce(unit,''), version, measures, dimensions, "
                   "params, base FROM _tavro_questions ORDER BY name")) {
        // The base is selected only for this test and is not part of the reply.
        if (!visible.contains(row.view(7))) continue;
        // A figure has no stored measures and shows null here, unlike a question whose measures
        // are an object.
        const Json measures = parse_json(row.view(4)).value_or(nullptr);
        questions.push_back({{"name", row.text(0)},
                             {"description", row.text(1)},
                             {"unit", row.text(2)},
                             {"version", row.integer(3)},
                             {"kind", row.is_null(4) ? "figure" : "base+measures"},
                             {"measures", measures},
                             {"dimensions", stored_json(row.view(5), Json::array())},
                             {"params", stored_json(row.view(6), Json::object())}});
    }
    return {{"questions", std::move(questions)}};
}

Json question_drop(Store& store, const Person& person, const std::string& name) {
    require_right(person, "schema");
    require_right(person, "destructive");
    with_writer(store, person.email, [&](db::Connection& db) {
        // Called for its refusal alone: an unknown name throws here, before the first delete.
        // Without it the drop would report success for a question that never existed.
        question_load(db, person, name);
        db.run("DELETE FROM _tavro_questions WHERE name=?", name);
        // Opening the workspace would bring a question of an earlier build back.
        db.run("DELETE FROM _tavro_metrics WHERE name=?", name);
        // Undoes what record_dependencies stored under the same kind and name when the question
        // was saved.
        forget_dependencies(db, {"question", name});
    });
    store_audit(store, person.email, "question_drop", "ok", name);
    return {{"dropped", name}, {"points_kept", true}};
}

}  // namespace tavro
