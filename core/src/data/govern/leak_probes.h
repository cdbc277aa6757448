#pragma once

#include <chrono>
#include <set>
#include <string>

#include "base/json.h"
#include "db/limits.h"
#include "govern/records.h"
#include "policy/spec.h"
#include "store/store.h"

namespace tavro {

// What the probes prove. A read that did not finish proves nothing, and neither does one of a table that was dropped
// meanwhile.
enum class LeakVerdict {
    sound,
    leaks,
    beyond_limits,  // a read took more time or memory than it may, and would again
    interrupted,    // by the server's stop, a damaged page or a full disk
};

struct LeakReport {
    LeakVerdict verdict;
    // {passed, checks, failures, warnings, version, mask_registry, at, probes}, and `shows_nothing`, the first of the
    // warnings, when there are tables whose rows the policy keeps from everybody.
    Json told;
};

// Reads the workspace as a member would under this stored version, whether it is active or not, and checks that they
// see what it promises and nothing else: every table, and the ways around a view. The specification is the version's
// own, parsed. Throws when the probes themselves cannot run.
LeakReport run_leak_probes(Store& store, const PolicyVersion& version, const PolicySpec& spec);

// The same probes of these tables alone. With less than the usual time for a read, they end at the first one that takes
// longer.
LeakVerdict leak_verdict(Store& store, const PolicyVersion& version, const PolicySpec& spec,
                         const std::set<std::string>& tables, std::chrono::milliseconds time = db::kQueryTime);

}  // namespace tavro
