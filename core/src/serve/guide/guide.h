#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace tavro {

// The user guide that agents read: {topic, guide}. Without a topic it is the work order, under the topic "start". A
// topic that does not exist is answered too, with {error, topics}.
Json workspace_guide(std::string_view topic, bool why_required);

// What this release of the server can do: {release, engine, changes}.
Json changelog();

struct Section {
    std::string topic;
    std::string text;
};

// Reads a file of texts that begins each with a heading "# topic". Its line breaks only keep it readable.
std::vector<Section> read_sections(std::string_view file);

}  // namespace tavro
