#include "policy/functions.h"

#include <algorithm>

#include "base/text.h"
#include "policy/authorizer.h"

namespace tavro {

namespace {

constexpr std::string_view kPolicyFunctions[] = {
    "abs",     "avg",       "coalesce",   "count", "date",     "datetime", "glob",      "ifnull", "iif",
    "instr",   "julianday", "length",     "like",  "lower",    "ltrim",    "max",       "min",    "nullif",
    "replace", "round",     "row_number", "rtrim", "strftime", "substr",   "substring", "sum",    "tavro_person_email",
    "trim",    "typeof",    "upper"};

constexpr std::string_view kMaskPrefix = "tavro_mask_";

constexpr std::string_view kCounters[] = {"last_insert_rowid", "changes", "total_changes"};

}  // namespace

bool counts_changes(std::string_view name) {
    return std::ranges::any_of(kCounters, [&](auto counter) { return ascii_iequals(counter, name); });
}

FunctionRule rule_for_function(std::string_view function, bool in_policy, bool tried) {
    const auto name = ascii_lower(function);
    const bool is_mask = name.starts_with(kMaskPrefix) && name.size() > kMaskPrefix.size();
    // A mask answers nobody but a policy: its own readers could let it answer guesses.
    if (name == kExportFunction || counts_changes(name) || (is_mask && !in_policy)) return FunctionRule::unavailable;
    const bool known = is_mask || std::ranges::binary_search(kPolicyFunctions, std::string_view(name));
    return known || !tried ? FunctionRule::allowed : FunctionRule::not_in_closed_set;
}

}  // namespace tavro
