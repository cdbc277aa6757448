#include "base/html.h"

#include <utility>

#include "base/text.h"

namespace tavro {

std::string html_escape(std::string_view text) {
    constexpr std::pair<std::string_view, std::string_view> kEntities[] = {
        {"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}};
    std::string escaped(text);
    for (const auto& [character, entity] : kEntities) escaped = replace_all(escaped, character, entity);
    return escaped;
}

}  // namespace tavro
