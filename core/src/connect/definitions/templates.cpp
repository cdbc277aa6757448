/*
 * Answers with one worked connector template, or with the list of all if no name is given. The
 * templates are parsed anew on each call, and the names of code sections in the chosen one are
 * replaced by the code itself. The finished specification is then read as a connector, to derive
 * the tables from it.
 */
#include "definitions/templates.h"

#include <fmt/format.h>

#include "base/json_view.h"
#include "base/text.h"
#include "catalog/connector_spec.h"
#include "embedded/connector_template_code.h"
#include "embedded/connector_templates.h"

// templates.json holds each template under its name: `about` and `spec`, or `like` with the name of another template
// and the `write` that its stream gains. In place of code it has the names of sections of templates.js.
namespace tavro {

namespace {

// The section runs from the line after its heading to the next mark, or to the end if there is
// none. An unknown name makes find give npos, and substr then throws std::out_of_range.
std::string_view code_section(const std::string& name) {
    constexpr std::string_view mark = "//# ";
    const auto code = embedded::connector_template_code;
    // The line break belongs to the heading, so that `list` does not match a section `list_all`.
    const auto heading = fmt::format("{}{}\n", mark, name);
    const auto rest = code.substr(code.find(heading)).substr(heading.size());
    return trim(rest.substr(0, rest.find(mark)));
}

// Replaces the list of section names in place: ["a", "b"] becomes one text, the code of a, an
// empty line, the code of b.
void fill_code(Json& sections) {
    std::vector<std::string> parts;
    for (const auto& name : sections) parts.emplace_back(code_section(name));
    sections = join(parts, "\n\n");
}

Json template_spec(JsonView templates, JsonView chosen) {
    // `like` is followed one step only: the template it names must have a `spec` of its own. The
    // copy leaves the parsed templates as they were.
    Json spec = (chosen.has("like") ? templates[chosen.text("like")] : chosen).json("spec");
    auto& stream = spec["streams"][0];
    fill_code(stream["code"]);
    if (chosen.has("write")) {
        stream["write"] = chosen.json("write");
        for (const auto* handler : {"create", "update", "fetch"}) fill_code(stream["write"][handler]);
    }
    return spec;
}

Json tables_to_create(const ConnectorSpec& spec) {
    Json tables = Json::array();
    for (const auto& stream : spec.streams) {
        Json columns = Json::array();
        for (const auto& name : stream.mapping) columns.push_back({{"name", name}, {"type", stream.type_of(name)}});
        tables.push_back(
            {{"table", stream.target_table}, {"key_columns", stream.key_columns}, {"columns", std::move(columns)}});
    }
    return tables;
}

}  // namespace

Json connector_scaffold(const Person& person, std::string_view name) {
    require_right(person, "schema");
    const auto templates = parse_json(embedded::connector_templates).value();
    // An empty or unknown name finds no `about` and falls through to the list below, which serves
    // both as the answer and as the names in the refusal.
    if (const auto chosen = JsonView(templates)[name]; chosen.has("about")) {
        const auto spec = template_spec(templates, chosen);
        return {
            {"template", name},
            {"about", chosen.json("about")},
            {"tables_to_create", tables_to_create({"", spec})},
            {"connector_spec", spec},
            {"next",
             "fit `connector_spec` to the provider's documentation and pass it to `connector_define`, which creates "
             "the tables; then `connector_test` and `connector_run(dry_run=true)`"}};
    }
    Json list = Json::array();
    std::vector<std::string> names;
    for (const auto& [key, entry] : templates.items()) {
        list.push_back({{"template", key}, {"about", entry["about"]}});
        names.push_back(key);
    }
    if (!name.empty()) throw Error(fmt::format("unknown template '{}': {}", name, join(names, " | ")));
    return {{"templates", std::move(list)}};
}

}  // namespace tavro
