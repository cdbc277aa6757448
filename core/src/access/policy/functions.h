#pragma once

#include <string_view>

// Which SQL functions a caller's statement may call under an access policy, and which a policy's own SQL may.
namespace tavro {

enum class FunctionRule {
    allowed,
    unavailable,       // to everybody but the policies themselves
    not_in_closed_set  // of those that a policy may call
};

// Whether the function counts what anybody has changed through the same connection. No caller's statement may call it.
bool counts_changes(std::string_view name);

// `in_policy`: the SQL of a policy calls the function, and not the caller's statement. `tried`: the policy is being
// compiled, so all that runs keeps to the closed set.
FunctionRule rule_for_function(std::string_view name, bool in_policy, bool tried);

}  // namespace tavro
