#include "guide/sections.h"

#include "base/text.h"

namespace tavro {

std::vector<Section> read_sections(std::string_view file) {
    std::vector<Section> sections;
    for (const std::string& line : split(file, '\n')) {
        if (line.starts_with("# ")) {
            sections.push_back({line.substr(2), ""});
        } else {
            sections.back().text += line + "\n";
        }
    }
    for (Section& section : sections) section.text = fold_space(section.text);
    return sections;
}

}  // namespace tavro
