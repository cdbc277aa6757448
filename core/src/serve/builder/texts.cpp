/*
 * Looks up texts by heading and fills their places. The two functions call each other: a place
 * without a value is taken as a heading, and that text is filled with the same values before it
 * goes in.
 */
#include "builder/texts.h"

#include <algorithm>
#include <stdexcept>

#include "embedded/builder_texts.h"
#include "guide/guide.h"

namespace tavro {

std::string builder_text(std::string_view heading, const TextValues& values) {
    // Parsed once, at the first call, and kept for later ones.
    static const auto sections = read_sections(embedded::builder_texts);
    const auto section = std::ranges::find(sections, heading, &Section::topic);
    if (section == sections.end()) throw std::logic_error("the builder has no text " + std::string(heading));
    return filled_text(section->text, values);
}

std::string filled_text(std::string_view text, const TextValues& values) {
    std::string filled;
    for (auto start = text.find("${"); start != text.npos; start = text.find("${")) {
        const auto end = text.find('}', start);
        const auto name = text.substr(start + 2, end - start - 2);
        const auto value = values.find(name);
        filled += text.substr(0, start);
        filled += value != values.end() ? value->second : builder_text(name, values);
        // Only the rest of the template is searched again, so an inserted value is not scanned for
        // places.
        text.remove_prefix(end + 1);
    }
    return filled.append(text);
}

}  // namespace tavro
