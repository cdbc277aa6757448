#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tavro {

struct Section {
    std::string topic;
    std::string text;
};

// Reads a file of texts that begins each with a heading "# topic". Its line breaks only keep it readable.
std::vector<Section> read_sections(std::string_view file);

}  // namespace tavro
