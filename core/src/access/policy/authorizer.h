#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"
#include "policy/effective.h"

// Judges every statement of a connection that carries policy views: a base table is read through those views or not at
// all.
namespace tavro {

// This SQL function copies a whole database with statements of its own, so every authorizer refuses it.
inline constexpr std::string_view kExportFunction = "sqlcipher_export";

// Why an action was denied.
struct Refusal {
    std::string text;
    bool passes = false;        // the same statement may be allowed a little later
    bool lies_in_view = false;  // a view acts so, and the text may name what the statement does not
    bool of_seal = false;       // the text begins with "refused" itself
};
// In the order in which they happened. An authorizer adds to the list of whoever explains a failed statement, which
// must outlive it.
using Refusals = std::vector<Refusal>;
// Throws Unfinished when one of them passes.
void throw_passing(const Refusals& refusals);

enum class PolicySql {
    served,  // an agent's query over approved policies
    tried,   // a policy being compiled: its own SQL keeps to a closed set of functions and to base tables
};

struct PolicyGuard {
    // The names of the policy views that read base tables start with this prefix. It is random, so a caller's statement
    // cannot imitate such a view.
    std::string prefix;
    PolicySql sql = PolicySql::served;
    // The names in these sets are in lower case, because SQL compares names without case.
    std::set<std::string> base_tables;  // what policy views may read
    std::set<std::string> bare_names;   // tables and views of the workspace with no TEMP view before them
    std::map<std::string, std::string> being_checked;  // tables that the caller will see, with what is said of them
    std::shared_ptr<Refusals> refusals;
    // Whether the rows of a table may come in the order of a column's values.
    std::function<bool(std::string_view table, std::string_view column)> shows_order;
};

db::Connection::Authorizer policy_authorizer(PolicyGuard guard);

}  // namespace tavro
