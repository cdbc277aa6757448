#pragma once

#include <set>
#include <string>

#include "base/json.h"
#include "govern/records.h"
#include "policy/spec.h"
#include "store/store.h"

namespace tavro {

// Reads the workspace as a member would under this stored version, whether it is active or not, and checks that they
// see what it promises and nothing else: every table, and the ways around a view. Gives the report {passed, checks,
// failures, warnings, version, mask_registry, at, probes}. The specification is the version's own, parsed. Throws when
// the probes themselves cannot run.
Json run_leak_probes(Store& store, const PolicyVersion& version, const PolicySpec& spec);

// What the same probes of these tables prove. A read that ran out of time, met a damaged page or was ended by the
// server's stop proves nothing: the verdict is then unknown, unless another probe has found a leak.
enum class LeakVerdict { sound, leaks, unknown };
LeakVerdict leak_verdict(Store& store, const PolicyVersion& version, const PolicySpec& spec,
                         const std::set<std::string>& tables);

}  // namespace tavro
