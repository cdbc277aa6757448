#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "policy/masks.h"

// What one version of a policy says, as JSON and as checked values. A team policy grants: what it does not list is
// hidden. A client policy only removes or masks what the caller sees already.
namespace tavro {

enum class PolicyKind { team, client };

// Absent for any text but "team" and "client".
std::optional<PolicyKind> policy_kind(std::string_view text);
std::string_view kind_name(PolicyKind kind);

struct ColumnRule {
    enum class Treatment { allow, hide, mask };
    Treatment treatment = Treatment::hide;
    Mask mask;
    bool operator==(const ColumnRule&) const = default;
};

// Where a row holds the key of its scope: in a column of its own, or in a mapping table that this column leads to.
struct ScopeBinding {
    struct Mapping {
        std::string table;
        std::string match;  // equals `column`
        std::string key;
    };
    std::string column;
    std::optional<Mapping> via;
};

struct TableRule {
    // The scope that limits the rows, and the binding that ties a row to it. Both are present, or neither.
    std::optional<std::string> scope;
    std::optional<ScopeBinding> binding;
    std::optional<std::string> rows;  // a row condition as SQL
    std::map<std::string, ColumnRule> columns;
    bool hidden = false;
    bool unlisted_columns_hidden = false;
};

struct PolicySpec {
    PolicyKind kind = PolicyKind::team;
    std::map<std::string, std::string> scopes;  // to the SELECT that gives the scope's keys
    std::map<std::string, TableRule> tables;
    bool unlisted_tables_hidden = false;

    // Null for a table that is not listed.
    const TableRule* find(const std::string& table) const;
    // What the policy says by itself. Whoever asks for a person asks their EffectivePolicy.
    bool shows_table(const std::string& table) const;
    bool shows_column(const std::string& table, const std::string& column) const;
};

struct SpecError {
    std::string path;  // "$.tables.orders.columns.email"
    std::string message;
    bool operator==(const SpecError&) const = default;
};

// The specification counts only when there is no error.
struct ParsedSpec {
    PolicySpec spec;
    std::vector<SpecError> errors;
};

// Collects every error, in the order of the document. The SQL in it is judged when it is compiled.
ParsedSpec parse_policy_spec(PolicyKind kind, const Json& spec, const ScriptMasks& scripts);

// [{"path": .., "error": ..}, ..]
Json spec_errors_json(const std::vector<SpecError>& errors);

// An error for every mask "x_<name>" in the JSON whose transform is not among these names.
std::vector<SpecError> undefined_transform_masks(const Json& spec, const std::vector<std::string>& transforms);

// "allow", "hidden" or "mask(bucket(10))"
std::string describe_column_rule(const ColumnRule& rule);

}  // namespace tavro
