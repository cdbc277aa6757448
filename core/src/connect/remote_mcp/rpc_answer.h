#pragma once

#include <cstdint>
#include <string_view>

#include "base/json.h"

namespace tavro {

// The JSON-RPC response to the request of this id, out of a JSON body or an event stream. It has a `result` or an
// `error` that is not null. Everything else that the body holds is passed over; a body without the response is an
// Error.
Json read_rpc_answer(std::string_view content_type, std::string_view body, std::uint64_t id);

}  // namespace tavro
