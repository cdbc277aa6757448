/*
 * Pairs each row of the tool table with its description and writes the list of tools that agents
 * receive. The constructor insists that both sides match completely, and fills `tools_` and
 * `properties_` in step, so that one index serves both. The list for agents is made from the
 * descriptions anew and leaves out the unlisted arguments, which only `properties_` holds.
 */
#include "mcp/tool_catalog.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error.h"
#include "base/text.h"
#include "embedded/tool_descriptors.h"
#include "guide/guide.h"
#include "mcp/arguments.h"

namespace tavro {
namespace {

// Some agent programs translate the schemas for their model, and take an object without members for one that stays
// empty, unless it says that any may follow.
void open_free_objects(Json& schema) {
    // Ends the recursion: texts, numbers and null have no parts.
    if (!schema.is_structured()) return;
    for (auto& part : schema) open_free_objects(part);
    // The type is compared as JSON, so a list of several types simply does not match, where
    // reading it as a text would throw.
    if (schema.is_object() && schema.value("type", Json()) == "object" && !schema.contains("properties"))
        schema["additionalProperties"] = true;
}

Json input_schema(const Json& entry, bool why_required) {
    // An entry with a `why` of its own replaces this one, since `update` overwrites members of the
    // same name.
    Json properties = {{"why", {{"type", "string"}, {"description", why_description(why_required)}}}};
    properties.update(JsonView(entry).object("properties"));
    for (auto& property : properties) open_free_objects(property);
    Json required = Json::array();
    if (why_required) required.push_back("why");
    for (const Json& name : JsonView(entry).list("required")) required.push_back(name);
    return {{"type", "object"}, {"properties", std::move(properties)}, {"required", std::move(required)}};
}

Json annotations(const Tool& tool) {
    // A repeat is announced as harmless only for tools that read, so no tool that writes is ever
    // called idempotent.
    return {{"title", tool.title},
            {"readOnlyHint", tool.is(Tool::read_only)},
            {"destructiveHint", tool.is(Tool::destructive)},
            {"idempotentHint", tool.is(Tool::read_only)},
            {"openWorldHint", tool.is(Tool::open_world)}};
}

Json descriptor(const Tool& tool, const Json& entry, bool why_required) {
    Json descriptor = {{"name", tool.name},
                       {"description", entry.at("description")},
                       {"inputSchema", input_schema(entry, why_required)},
                       {"title", tool.title}};
    // A tool with both traits is described as opening the builder, and its visibility is not
    // limited.
    if (tool.is(Tool::opens_builder)) {
        descriptor["_meta"] = {{"ui", {{"resourceUri", kBuilderPage}}}, {"ui/resourceUri", kBuilderPage}};
    } else if (tool.is(Tool::app_only)) {
        descriptor["_meta"] = {{"ui", {{"visibility", Json::array({"app"})}}}};
    }
    descriptor["annotations"] = annotations(tool);
    return descriptor;
}

}  // namespace

ToolCatalog::ToolCatalog(std::vector<Tool> tools, std::string_view descriptions)
    : descriptions_(descriptions.empty() ? embedded::tool_descriptors : descriptions) {
    const Json entries = parse_json(descriptions_).value();
    for (const auto& [name, entry] : entries.items()) {
        const auto tool = std::ranges::find(tools, name, &Tool::name);
        if (tool == tools.end()) throw Error(fmt::format("tool '{}' has no row in the tool table", name));
        // The row is moved out here and its empty shell erased at the end of the round. What
        // remains after the loop are the rows that no entry described.
        tools_.push_back(std::move(*tool));
        auto& properties = properties_.emplace_back(JsonView(entry).object("properties"));
        for (const auto& [argument, schema] : JsonView(entry).object(kUnlisted).items()) {
            // A copy, because the next line overwrites the member that it comes from.
            const Json listed = member(properties, argument);
            auto& accepted = properties[argument] = schema;
            if (listed.is_null()) accepted[kUnlisted] = true;
            // The wider schema replaces the listed one except for its default. Listed as integer
            // with default 50 and unlisted as integer or string, an argument ends as integer or
            // string with default 50, and without the unlisted mark.
            if (listed.contains("default")) accepted["default"] = listed["default"];
        }
        tools.erase(tool);
    }
    if (!tools.empty()) throw Error(fmt::format("tool '{}' has no description", tools.front().name));
}

std::string ToolCatalog::descriptors(bool why_required) const {
    const Json entries = parse_json(descriptions_).value();
    Json all = Json::array();
    // `at` finds every tool, as the constructor took the rows from the same text.
    for (const Tool& tool : tools_) all.push_back(descriptor(tool, entries.at(tool.name), why_required));
    return json_text(all);
}

const Tool* ToolCatalog::find(std::string_view name) const {
    const auto tool = std::ranges::find(tools_, name, &Tool::name);
    // Points into `tools_`. `properties` works out its index from this address, so it must be
    // given this row and not a copy.
    return tool == tools_.end() ? nullptr : &*tool;
}

std::string ToolCatalog::names() const {
    std::vector<std::string> names;
    for (const Tool& tool : tools_) names.emplace_back(tool.name);
    return join(names, ", ");
}

}  // namespace tavro
