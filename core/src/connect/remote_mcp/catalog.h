#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "base/json.h"
#include "net/client.h"
#include "remote_mcp/server_notes.h"
#include "store/store.h"

// The local copy of the vendor's catalogue of public MCP servers.
namespace tavro {

struct McpCatalogSource {
    std::string address;
    std::chrono::seconds refresh_period{3600};  // 0: each search fetches it
};

// Fetches the catalogue when the copy is due. A failure keeps the old copy and its age, shows in the next search, and
// gives false.
bool refresh_mcp_catalog(net::HttpClient& http, const McpCatalogSource& source, Store& store,
                         const std::stop_token& cancel);

// {servers, next_cursor, copy_date, stale, last_error}. The featured servers come on the first page only, and a cursor
// that cannot be read gives the first page.
Json search_mcp_catalog(Store& store, std::string_view words, std::string_view cursor);

// What people look up about MCP servers before one is connected: the vendor's catalogue, and what a server asks for.
// The default workspace keeps the copies, but nothing here tells of a workspace, so that nobody needs a right in it.
class McpDirectory {
  public:
    McpDirectory(net::HttpClient& http, const McpCatalogSource& source, ServerNotes& notes, Store& store,
                 std::stop_token stop)
        : http_(http), source_(source), notes_(notes), store_(store), stop_(std::move(stop)) {}

    // `search_mcp_catalog`. A search without a cursor first begins to refresh a copy that is due, unless that is under
    // way or has failed within the last minute, and waits for the end only while there is no copy; somebody who pages
    // through the copy keeps it.
    Json search(std::string_view words, const std::optional<std::string>& cursor);

    // The kind that `probe_mcp_server` finds.
    std::string kind_of(const std::string& address);

  private:
    void refresh();
    void run();

    net::HttpClient& http_;
    const McpCatalogSource& source_;
    ServerNotes& notes_;
    Store& store_;
    const std::stop_token stop_;
    std::mutex mutex_;
    std::condition_variable_any ended_;
    bool running_ = false;
    Deadline next_try_{};
    BlockingPool thread_{1};
};

}  // namespace tavro
