#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tavro {

// The keyword with which each definition of a GraphQL document begins, such as "query", "mutation" or "fragment". An
// operation without one is a query. A text that is no document has none.
std::vector<std::string> graphql_definitions(std::string_view document);

}  // namespace tavro
