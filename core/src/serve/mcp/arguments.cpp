#include "mcp/arguments.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "base/error.h"
#include "base/text.h"

namespace tavro {

namespace {

// A kind of value by its name in a schema, and as a refusal calls it.
struct Kind {
    std::string_view name, called;
    bool (*holds)(const Json&);
    bool readable_from_text;
};

bool is_whole(const Json& value) {
    return value.is_number_integer() || (value.is_number_float() && std::trunc(value.get<double>()) == value &&
                                         std::abs(value.get<double>()) < 0x1p53);
}

// A flag is never read from a text: "false" for `dry_run` must not start a real run by way of a guess.
constexpr std::array kKinds = {
    Kind{"string", "a text", [](const Json& value) { return value.is_string(); }, false},
    Kind{"integer", "a whole number", is_whole, true},
    Kind{"number", "a number", [](const Json& value) { return value.is_number(); }, true},
    Kind{"boolean", "true or false", [](const Json& value) { return value.is_boolean(); }, false},
    Kind{"array", "a list", [](const Json& value) { return value.is_array(); }, true},
    Kind{"object", "an object", [](const Json& value) { return value.is_object(); }, true},
    Kind{"null", "null", [](const Json& value) { return value.is_null(); }, false},
};

std::vector<const Kind*> kinds_of(const Json& schema) {
    std::vector<const Kind*> kinds;
    for (const Json& choice : member(schema, "anyOf").is_array() ? schema.at("anyOf") : Json::array({schema})) {
        const auto kind = std::ranges::find(kKinds, member(choice, "type"), &Kind::name);
        if (kind != kKinds.end()) kinds.push_back(&*kind);
    }
    return kinds;
}

Json checked(const Json& schema, const Json& value, const std::string& path);

Json checked_members(const Json& properties, const Json& object, const std::string& path) {
    Json members = Json::object();
    for (const auto& [name, value] : object.items()) {
        if (path.empty() && value.is_null()) continue;  // a missing argument
        const Json& schema = member(properties, name);
        members[name] = schema.is_null() ? value : checked(schema, value, path + name);
    }
    return members;
}

// Checks what the value holds, whose own kind is right.
Json checked_contents(const Json& schema, const Json& value, const std::string& path) {
    const Json &items = member(schema, "items"), &properties = member(schema, "properties");
    if (value.is_array() && items.is_object()) {
        Json list = Json::array();
        for (std::size_t i = 0; i < value.size(); ++i)
            list.push_back(checked(items, value[i], fmt::format("{}[{}]", path, i)));
        return list;
    }
    if (value.is_object() && properties.is_object()) return checked_members(properties, value, path + ".");
    if (value.is_number_float() && schema.value("type", Json()) == "integer") return value.get<std::int64_t>();
    return value;
}

Json checked(const Json& schema, const Json& value, const std::string& path) {
    const auto kinds = kinds_of(schema);
    const auto fits = [&](const Json& candidate, bool from_text) {
        return std::ranges::any_of(kinds, [&](const auto* kind) {
            return kind->holds(candidate) && (!from_text || kind->readable_from_text);
        });
    };
    if (kinds.empty() || fits(value, false)) return checked_contents(schema, value, path);
    if (value.is_string()) {
        const auto read = parse_json(value.text());
        if (read && fits(*read, true)) return checked_contents(schema, *read, path);
    }
    std::vector<std::string> wanted;
    for (const auto* kind : kinds) wanted.emplace_back(kind->called);
    const auto* given = std::ranges::find_if(kKinds, [&](const Kind& kind) { return kind.holds(value); });
    throw Error(fmt::format("argument `{}` must be {}, not {}: nothing was done", path, join(wanted, " or "),
                            value.is_number() ? json_text(value) : given->called));
}

// A misspelt argument would otherwise count as a missing one, and its default give another answer than was asked for.
void refuse_unknown(const Json& properties, const std::string& name) {
    if (name == "why" || properties.contains(name)) return;
    std::vector<std::string> known;
    for (const auto& property : properties.items()) known.push_back(property.key());
    throw Error(fmt::format("argument `{}` unknown: nothing was done. This tool takes: {}", name,
                            known.empty() ? "no arguments" : join(known, ", ")));
}

}  // namespace

Json checked_arguments(const Json& properties, JsonView arguments) {
    if (arguments.json().is_null()) return Json::object();
    if (!arguments.json().is_object()) throw Error("`arguments` must be an object: nothing was done");
    for (const auto& [name, value] : arguments.json().items())
        if (!value.is_null()) refuse_unknown(properties, name);
    return checked_members(properties, arguments.json(), "");
}

}  // namespace tavro
