#include "provider/graphql.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"

namespace tavro {

namespace {

bool is_name_character(char c) { return is_alnum(c) || c == '_'; }

// Where the string that begins here is over. One that lacks its end makes the text no document.
std::size_t end_of_string(std::string_view text, std::size_t at) {
    constexpr std::string_view kBlock = R"(""")";
    const bool is_block = text.substr(at).starts_with(kBlock);
    const auto quote = is_block ? kBlock : kBlock.substr(0, 1);
    for (at += quote.size(); at < text.size(); ++at) {
        const auto rest = text.substr(at);
        if (rest.starts_with(quote)) return at + quote.size();
        if (rest.front() == '\\' && (!is_block || rest.substr(1).starts_with(quote))) at += quote.size();
    }
    return text.size();
}

}  // namespace

std::vector<std::string> graphql_definitions(std::string_view document) {
    std::vector<std::string> definitions;
    std::string keyword;
    int depth = 0;
    for (std::size_t at = 0; at < document.size();) {
        const auto start = at++;
        const char first = document[start];
        if (first == '"') {
            at = end_of_string(document, start);
        } else if (first == '#') {
            at = std::min(document.find_first_of("\r\n", start), document.size());
        } else if (first == '{' || first == '(' || first == '[') {
            // The braces of a definition are its only ones outside of other brackets.
            if (depth++ == 0 && first == '{')
                definitions.push_back(keyword.empty() ? "query" : std::exchange(keyword, ""));
        } else if (first == '}' || first == ')' || first == ']') {
            depth = std::max(depth - 1, 0);
        } else if (is_name_character(first)) {
            while (at < document.size() && is_name_character(document[at])) ++at;
            if (depth == 0 && keyword.empty()) keyword = document.substr(start, at - start);
        }
    }
    return definitions;
}

}  // namespace tavro
