#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "base/json.h"
#include "net/client.h"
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

// Refreshes the copy beside the searches, so that a slow service holds none of them up.
class McpCatalogRefresher {
  public:
    McpCatalogRefresher(net::HttpClient& http, const McpCatalogSource& source, std::stop_token stop)
        : http_(http), source_(source), stop_(std::move(stop)) {}

    // Begins a refresh when the copy is due, unless one is under way or has failed within the last minute. It waits for
    // the end only while there is no copy to search.
    void refresh(Store& store);

  private:
    void run(Store& store);

    net::HttpClient& http_;
    const McpCatalogSource& source_;
    const std::stop_token stop_;
    std::mutex mutex_;
    std::condition_variable_any ended_;
    bool running_ = false;
    Deadline next_try_{};
    BlockingPool thread_{1};
};

// {servers, next_cursor, copy_date, stale, last_error}. The featured servers come on the first page only, and a cursor
// that cannot be read gives the first page.
Json search_mcp_catalog(Store& store, std::string_view words, std::string_view cursor);

}  // namespace tavro
