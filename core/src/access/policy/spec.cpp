#include "policy/spec.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/json_view.h"
#include "base/text.h"

namespace tavro {

namespace {

bool is_spec_name(std::string_view name) {
    return !name.empty() && name.size() <= 64 && !is_digit(name[0]) && only_alnum_or(name, "_");
}

bool is_spec_table(std::string_view name) { return is_spec_name(name) && !name.starts_with("_tavro"); }

// Null for a missing member. A member that holds null is given, and is refused like any other of the wrong kind.
const Json* given(const Json& object, std::string_view name) {
    const auto found = object.find(name);
    return found == object.end() ? nullptr : &*found;
}

bool fits_integer(const Json& value) {
    if (value.is_number_unsigned()) return value.get<std::uint64_t>() <= static_cast<std::uint64_t>(INT64_MAX);
    return value.is_number_integer();
}

Names builtin_mask_names() {
    Names names;
    for (const auto& mask : builtin_masks()) names.emplace_back(mask.name);
    return names;
}

Names pack_mask_names(const ScriptMasks& scripts) {
    Names names;
    for (const auto& mask : scripts.packs) names.push_back(mask.name);
    return names;
}

// Reads one specification. What is in error is left out, and reading goes on.
class SpecReader {
  public:
    SpecReader(PolicyKind kind, const ScriptMasks& scripts) : client_(kind == PolicyKind::client), scripts_(scripts) {
        spec_.kind = kind;
    }

    ParsedSpec read(const Json& spec) {
        if (spec.is_object()) {
            read_spec(spec);
        } else {
            fail("$", "the spec is a JSON object");
        }
        return {std::move(spec_), std::move(errors_)};
    }

  private:
    void fail(std::string path, std::string message) { errors_.push_back({std::move(path), std::move(message)}); }

    void check_unknown_keys(const Json& object, const Names& allowed, const std::string& path) {
        for (const auto& [name, value] : object.items())
            if (std::ranges::find(allowed, name) == allowed.end())
                fail(path + '.' + name, fmt::format("unknown key (allowed here: {})", join(allowed, ", ")));
    }

    void read_spec(const Json& spec) {
        check_unknown_keys(spec, client_ ? Names{"tables", "unlisted_tables"} : Names{"scopes", "tables"}, "$");
        if (const auto* scopes = given(spec, "scopes"); scopes && !client_) read_scopes(*scopes);
        if (const auto* tables = given(spec, "tables")) {
            read_tables(*tables);
        } else {
            fail("$.tables", "\"tables\" is required");
        }
        if (client_) spec_.unlisted_tables_hidden = read_hides_unlisted(spec, "unlisted_tables", "$");
    }

    bool read_hides_unlisted(const Json& object, const std::string& name, const std::string& path) {
        const auto* value = given(object, name);
        if (!value || *value == "keep") return false;
        if (*value == "hide") return true;
        fail(path + '.' + name, "\"keep\" (default) or \"hide\"");
        return false;
    }

    void read_scopes(const Json& scopes) {
        if (!scopes.is_object()) return fail("$.scopes", "an object {name: {key, from}}");
        for (const auto& [name, scope] : scopes.items()) read_scope(name, scope, "$.scopes." + name);
    }

    void read_scope(const std::string& name, const Json& scope, const std::string& path) {
        if (!is_spec_name(name)) return fail(path, "a scope name is letters, digits and _");
        if (!scope.is_object()) return fail(path, "{\"key\": .., \"from\": \"SELECT ..\"}");
        check_unknown_keys(scope, {"key", "from", "description"}, path);
        if (auto from = std::string(trim(JsonView(scope).text("from"))); !from.empty()) {
            spec_.scopes[name] = std::move(from);
        } else {
            fail(path + ".from", "a SELECT returning ONE column (the keys of the scope) is required");
        }
        const auto* key = given(scope, "key");
        if (!key || !key->is_string())
            fail(path + ".key", "\"key\" (the name of the key, e.g. customer_key) is required");
    }

    void read_tables(const Json& tables) {
        if (!tables.is_object()) return fail("$.tables", "an object {table: {..}}");
        for (const auto& [name, table] : tables.items()) read_table(name, table, "$.tables." + name);
    }

    void read_table(const std::string& name, const Json& table, const std::string& path) {
        if (!is_spec_table(name)) return fail(path, "a table name (letters, digits, _; never a _tavro table)");
        if (client_ && table == "hide") {
            spec_.tables[name].hidden = true;
        } else if (table.is_object()) {
            spec_.tables[name] = client_ ? client_rule(table, path) : team_rule(table, path);
        } else {
            fail(path, "an object {columns, ..}");
        }
    }

    TableRule client_rule(const Json& table, const std::string& path) {
        TableRule rule;
        check_unknown_keys(table, {"columns", "unlisted_columns"}, path);
        rule.unlisted_columns_hidden = read_hides_unlisted(table, "unlisted_columns", path);
        rule.columns = read_columns(table, path);
        return rule;
    }

    TableRule team_rule(const Json& table, const std::string& path) {
        TableRule rule;
        check_unknown_keys(table, {"scope", "bind", "rows", "columns"}, path);
        if (const auto* scope = given(table, "scope")) {
            if (const auto name = text_or_empty(*scope); spec_.scopes.contains(name)) {
                rule.scope = name;
            } else {
                fail(path + ".scope", "must name a scope declared in $.scopes");
            }
        }
        if (const auto* bind = given(table, "bind")) rule.binding = read_binding(*bind, path + ".bind");
        if (const auto* rows = given(table, "rows")) {
            if (auto condition = std::string(trim(text_or_empty(*rows))); !condition.empty()) {
                rule.rows = std::move(condition);
            } else {
                fail(path + ".rows", "a SQL predicate (text)");
            }
        }
        if (rule.scope.has_value() != rule.binding.has_value())
            fail(path, "\"scope\" and \"bind\" go together: say which column (or mapping) holds the scope key");
        rule.columns = read_columns(table, path);
        return rule;
    }

    std::optional<ScopeBinding> read_binding(const Json& bind, const std::string& path) {
        if (const auto column = text_or_empty(bind); is_spec_name(column)) return ScopeBinding{column, std::nullopt};
        const Json* via = nullptr;
        if (bind.is_object()) {
            check_unknown_keys(bind, {"via"}, path);
            via = given(bind, "via");
        }
        if (via && via->is_object()) return read_mapping(*via, path + ".via");
        fail(path, "a column name, or {\"via\": {table, match, key}}");
        return std::nullopt;
    }

    std::optional<ScopeBinding> read_mapping(const Json& via, const std::string& path) {
        check_unknown_keys(via, {"table", "match", "key"}, path);
        const auto table = JsonView(via).text("table");
        const auto key = JsonView(via).text("key");
        Names match;
        if (const auto* columns = given(via, "match"); columns && columns->is_array())
            for (const auto& column : *columns)
                if (column.is_string()) match.push_back(column.get<std::string>());
        if (is_spec_table(table) && is_spec_name(key) && match.size() == 2 && std::ranges::all_of(match, is_spec_name))
            return ScopeBinding{match[0], ScopeBinding::Mapping{table, match[1], key}};
        fail(
            path,
            "{\"table\": mapping table, \"match\": [column here, column in the mapping table], \"key\": column of the mapping table holding the scope key}");
        return std::nullopt;
    }

    std::map<std::string, ColumnRule> read_columns(const Json& table, const std::string& path) {
        std::map<std::string, ColumnRule> rules;
        const auto* columns = given(table, "columns");
        if (!columns || !columns->is_object()) {
            fail(path + ".columns",
                 client_ ? "{column: \"hide\" | {mask..}}"
                         : "an allow-list {column: \"allow\" | {mask..}}; a column that is absent is hidden");
            return rules;
        }
        for (const auto& [name, value] : columns->items())
            if (auto rule = read_column(name, value, path + ".columns." + name)) rules[name] = std::move(*rule);
        return rules;
    }

    std::optional<ColumnRule> read_column(const std::string& name, const Json& rule, const std::string& path) {
        if (!is_spec_name(name)) {
            fail(path, "a column name");
        } else if (rule == "hide") {
            return ColumnRule{ColumnRule::Treatment::hide, {}};
        } else if (rule == "allow" && !client_) {
            return ColumnRule{ColumnRule::Treatment::allow, {}};
        } else if (rule.is_object()) {
            if (auto mask = read_mask(rule, path)) return ColumnRule{ColumnRule::Treatment::mask, std::move(*mask)};
        } else if (rule.is_string()) {
            fail(path,
                 fmt::format(
                     "'{}': expected {}", text_or_empty(rule),
                     client_ ? "\"hide\" or {\"mask\": name, \"args\": [..]} (a client policy only removes or masks)"
                             : "\"allow\", \"hide\" or {\"mask\": name, \"args\": [..]}"));
        } else {
            fail(path, "a rule is \"allow\", \"hide\" or {\"mask\": ..}");
        }
        return std::nullopt;
    }

    std::optional<Mask> read_mask(const Json& rule, const std::string& path) {
        check_unknown_keys(rule, {"mask", "args"}, path);
        const auto* name = given(rule, "mask");
        if (!name || !name->is_string()) {
            fail(path, "\"mask\" (a name from the registry) is required");
            return std::nullopt;
        }
        Mask mask{name->get<std::string>(), read_arguments(given(rule, "args"), path + ".args")};
        if (auto error = mask_error(mask)) {
            fail(path, std::move(*error));
            return std::nullopt;
        }
        const auto* pack = scripts_.find(mask.name);
        mask.keyed = pack ? pack->uses_secret : mask.name.starts_with("x_");
        return mask;
    }

    std::vector<std::int64_t> read_arguments(const Json* arguments, const std::string& path) {
        std::vector<std::int64_t> integers;
        if (!arguments) return integers;
        if (!arguments->is_array()) {
            fail(path, "an array of integers");
            return integers;
        }
        for (const auto& argument : *arguments)
            if (fits_integer(argument)) integers.push_back(argument.get<std::int64_t>());
        if (integers.size() != arguments->size()) fail(path, "integers only");
        return integers;
    }

    std::optional<std::string> mask_error(const Mask& mask) const {
        const auto wrong_count = [&](std::size_t expected) -> std::optional<std::string> {
            if (mask.arguments.size() == expected) return std::nullopt;
            return fmt::format("mask '{}' takes {} integer argument(s), got {}", mask.name, expected,
                               mask.arguments.size());
        };
        if (mask.name.find('.') != std::string::npos) {
            if (const auto* pack = scripts_.find(mask.name)) return wrong_count(pack->arguments);
            return fmt::format("unknown mask '{}' (built-in: {}; extensions: {})", mask.name,
                               join(builtin_mask_names(), ", "), join(pack_mask_names(scripts_), ", "));
        }
        if (mask.name.starts_with("x_")) {
            if (mask.name.size() > 2 && mask.arguments.size() <= kMostTransformArguments) return std::nullopt;
            return fmt::format("'{}': a transform takes at most {} integer arguments (extension_transform_list)",
                               mask.name, kMostTransformArguments);
        }
        const auto* builtin = find_builtin_mask(mask.name);
        if (!builtin)
            return fmt::format("unknown mask '{}' (registry: {})", mask.name, join(builtin_mask_names(), ", "));
        if (auto error = wrong_count(builtin->arguments)) return error;
        for (const auto argument : mask.arguments)
            if (argument < builtin->lowest || argument > builtin->highest)
                return fmt::format("argument of '{}' out of range", mask.name);
        return std::nullopt;
    }

    const bool client_;
    const ScriptMasks& scripts_;
    PolicySpec spec_;
    std::vector<SpecError> errors_;
};

void find_undefined_masks(const Json& value, const std::string& path, const Names& transforms,
                          std::vector<SpecError>& errors) {
    if (value.is_array()) {
        for (std::size_t i = 0; i < value.size(); ++i)
            find_undefined_masks(value[i], fmt::format("{}[{}]", path, i), transforms, errors);
    } else if (value.is_object()) {
        const auto mask = JsonView(value).text("mask");
        if (mask.starts_with("x_") && std::ranges::find(transforms, mask.substr(2)) == transforms.end())
            errors.push_back({path, fmt::format("no transform '{}' is defined (extension_transform_list shows them)",
                                                mask.substr(2))});
        for (const auto& [name, inner] : value.items())
            find_undefined_masks(inner, path + '.' + name, transforms, errors);
    }
}

}  // namespace

std::optional<PolicyKind> policy_kind(std::string_view text) {
    if (text == "team") return PolicyKind::team;
    if (text == "client") return PolicyKind::client;
    return std::nullopt;
}

std::string_view kind_name(PolicyKind kind) { return kind == PolicyKind::team ? "team" : "client"; }

const TableRule* PolicySpec::find(const std::string& table) const {
    const auto rule = tables.find(table);
    return rule == tables.end() ? nullptr : &rule->second;
}

bool PolicySpec::shows_table(const std::string& table) const {
    const auto* rule = find(table);
    if (kind == PolicyKind::team) return rule != nullptr;
    return rule ? !rule->hidden : !unlisted_tables_hidden;
}

bool PolicySpec::shows_column(const std::string& table, const std::string& column) const {
    if (!shows_table(table)) return false;
    const auto* rule = find(table);
    if (!rule) return true;
    const auto listed = rule->columns.find(column);
    if (listed != rule->columns.end()) return listed->second.treatment != ColumnRule::Treatment::hide;
    return kind == PolicyKind::client && !rule->unlisted_columns_hidden;
}

ParsedSpec parse_policy_spec(PolicyKind kind, const Json& spec, const ScriptMasks& scripts) {
    return SpecReader(kind, scripts).read(spec);
}

Json spec_errors_json(const std::vector<SpecError>& errors) {
    Json list = Json::array();
    for (const auto& error : errors) list.push_back(Json{{"path", error.path}, {"error", error.message}});
    return list;
}

std::vector<SpecError> undefined_transform_masks(const Json& spec, const std::vector<std::string>& transforms) {
    std::vector<SpecError> errors;
    find_undefined_masks(spec, "spec", transforms, errors);
    return errors;
}

std::string describe_column_rule(const ColumnRule& rule) {
    switch (rule.treatment) {
        case ColumnRule::Treatment::allow:
            return "allow";
        case ColumnRule::Treatment::hide:
            return "hidden";
        default:
            return describe_mask(rule.mask);
    }
}

}  // namespace tavro
