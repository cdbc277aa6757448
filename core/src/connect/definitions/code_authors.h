#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"
#include "definitions/connector.h"
#include "policy/author.h"

// Who answers for the code of a connector's streams, by the name of the stream: whoever wrote it, and whoever has since
// changed where its requests or its records go. Storing a definition with the code unchanged takes none of them away.
namespace tavro {

using CodeAuthors = std::map<std::string, std::vector<Author>>;

// Those of the next version. `answered` is the stream for which its author alone wants to answer, empty for none.
CodeAuthors next_code_authors(const CodeAuthors& before, const ConnectorSpec& earlier, const ConnectorSpec& next,
                              const Author& author, std::string_view answered);

Json code_authors_json(const CodeAuthors& authors);

// Those of a stored version. An earlier release did not record them: there everybody who has saved the connector
// answers for all of its code.
CodeAuthors code_authors(db::Connection& db, const Connector& connector);

}  // namespace tavro
