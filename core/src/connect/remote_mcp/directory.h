#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "remote_mcp/catalog.h"
#include "remote_mcp/server_notes.h"

namespace tavro {

// What people look up about MCP servers before one is connected: the vendor's catalogue, and what a server asks for.
// The default workspace keeps the copies, but nothing here tells of a workspace, so that nobody needs a right in it.
class McpDirectory {
  public:
    McpDirectory(net::HttpClient& http, const McpCatalogSource& source, ServerNotes& notes, Store& store,
                 std::stop_token stop)
        : http_(http), notes_(notes), store_(store), stop_(stop), refresher_(http, source, std::move(stop)) {}

    // `search_mcp_catalog`. A search without a cursor first refreshes a copy that is due; somebody who pages through
    // the copy keeps it.
    Json search(std::string_view words, const std::optional<std::string>& cursor);

    // The kind that `probe_mcp_server` finds.
    std::string kind_of(const std::string& address);

  private:
    net::HttpClient& http_;
    ServerNotes& notes_;
    Store& store_;
    const std::stop_token stop_;
    McpCatalogRefresher refresher_;
};

}  // namespace tavro
