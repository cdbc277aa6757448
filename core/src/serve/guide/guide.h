#pragma once

#include <string_view>

#include "base/json.h"

namespace tavro {

// The user guide that agents read: {topic, guide}. Without a topic it is the work order, under the topic "start". A
// topic that does not exist is answered too, with {error, topics}.
Json workspace_guide(std::string_view topic, bool why_required);

}  // namespace tavro
