#pragma once

#include <chrono>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/json.h"
#include "net/client.h"
#include "store/store.h"

// The local copy of the vendor's catalogue of public MCP servers.
namespace tavro {

struct McpCatalogSource {
    std::string address;
    std::chrono::seconds refresh_period{3600};  // 0: each search fetches it
};

// Fetches the catalogue when the copy is due. A failure keeps the old copy and its age, and shows in the next search.
void refresh_mcp_catalog(net::HttpClient& http, const McpCatalogSource& source, Store& store,
                         const std::stop_token& cancel);

// {servers, next_cursor, copy_date, stale, last_error}. The featured servers come on the first page only, and a cursor
// that cannot be read gives the first page.
Json search_mcp_catalog(Store& store, std::string_view words, std::string_view cursor);

}  // namespace tavro
