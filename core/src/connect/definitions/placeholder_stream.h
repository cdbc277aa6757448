#pragma once

#include <set>
#include <string>
#include <string_view>

#include "base/json.h"
#include "catalog/connector_spec.h"
#include "db/connection.h"

// The one stream of a remote MCP server from which no tool was brought in yet, since a connector has at least one. It
// brings nothing. So people are shown neither it nor its table, and both go with the first stream that does.
namespace tavro {

Json placeholder_stream(std::string_view connector);
bool is_placeholder(const StreamSpec& stream);

// The definition without it, unless it has no other stream.
Json without_placeholder(std::string_view connector, Json spec);

// The names of their tables, and of the views of the active rows there.
std::set<std::string, std::less<>> placeholder_tables(db::Connection& db);

}  // namespace tavro
