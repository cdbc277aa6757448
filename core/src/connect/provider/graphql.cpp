#include "provider/graphql.h"

#include <re2/re2.h>

#include <utility>

namespace tavro {

std::vector<std::string> graphql_definitions(std::string_view document) {
    // A string or a comment, in which brackets and keywords mean nothing; a name; a bracket.
    static const RE2 token(
        R"re(("""(?s:\\"""|.)*?"""|"(?:\\.|[^"\\\r\n])*"|#[^\r\n]*|[A-Za-z_][A-Za-z_0-9]*|[{}()\[\]]))re");
    std::vector<std::string> definitions;
    std::string keyword, found;
    int depth = 0;
    re2::StringPiece rest(document.data(), document.size());
    while (RE2::FindAndConsume(&rest, token, &found)) {
        const char first = found.front();
        if (first == '"' || first == '#') continue;
        if (first == '{' || first == '(' || first == '[') {
            // The braces of a definition are its only ones outside of other brackets.
            if (depth++ == 0 && first == '{')
                definitions.push_back(keyword.empty() ? "query" : std::exchange(keyword, ""));
        } else if (first == '}' || first == ')' || first == ']') {
            if (depth > 0) --depth;
        } else if (depth == 0 && keyword.empty()) {
            keyword = std::move(found);
        }
    }
    return definitions;
}

}  // namespace tavro
