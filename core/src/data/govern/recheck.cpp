/*
 * Builds one check for each policy in force against a single reading of the schema, compares its
 * rules, and hands all the checks to record_checks together.
 */
#include "govern/recheck.h"

#include <spdlog/spdlog.h>

#include "govern/policy_check.h"

namespace tavro {

namespace {

void recheck(Store& store) {
    const auto judged = policies_in_force(store);
    std::vector<PolicyCheck> checks;
    checks.reserve(judged.policies.size());
    for (const auto& policy : judged.policies) {
        auto& check = checks.emplace_back(store, policy, judged.schema);
        check.compare_rules();
        if (!policy.in_first_check) check.try_changed_tables({});
    }
    // An exception in any check skips this call, so the outcomes of the policies already checked
    // go unrecorded too.
    record_checks(store, judged, checks);
}

}  // namespace

void recheck_active_policies(Store& store) noexcept {
    try {
        recheck(store);
    } catch (const std::exception& error) {
        spdlog::error("access policies are not checked again: {}", error.what());
    }
}

}  // namespace tavro
