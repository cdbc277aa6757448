#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "outbox/arrivals.h"
#include "provider/call_context.h"
#include "sandbox/run.h"

// A second look at the records that a list no longer holds, for streams that can ask for a single one.
namespace tavro {

struct SecondLook {
    std::size_t calls = 0;
    bool asked_for_all = true;
    // The `_source_id` of each that the service did not call gone.
    std::vector<std::string> kept = {};
};

// Asks for the missing records of the run one by one with the stream's `fetch` handler, for some hundred at most and
// with no more calls than given. A record that only its last second look has kept is not asked for again: many services
// still give what they have put into the bin.
// `person` is as for `provider_options`.
SecondLook look_again(ProviderCallContext& context, const StreamRun& run, const std::string& person,
                      unsigned most_calls);

}  // namespace tavro
