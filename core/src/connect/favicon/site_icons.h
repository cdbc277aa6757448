#pragma once

#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "net/client.h"

namespace tavro {

// Finds the icons of web sites, over https and at public domain names only. It remembers the last 1,000 domains, those
// without an icon too. Safe to share between threads.
class SiteIcons {
  public:
    using Send = std::function<net::ClientResponse(net::ClientRequest)>;

    SiteIcons(net::HttpClient& http, std::stop_token stop);
    // Sends its requests through this function.
    explicit SiteIcons(Send send) : send_(std::move(send)) {}

    // The icon of the domain or of a parent domain, as a `data:` address. Every failure gives nothing. Blocks for up to
    // 10 seconds.
    std::optional<std::string> favicon_for_domain(std::string_view domain);

  private:
    void remember(const std::string& domain, const std::optional<std::string>& icon);

    const Send send_;
    std::mutex mutex_;
    std::map<std::string, std::optional<std::string>> icons_;
    std::deque<std::string> oldest_first_;
};

}  // namespace tavro
