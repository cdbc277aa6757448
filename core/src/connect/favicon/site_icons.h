#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "net/client.h"

namespace tavro {

// Finds the icons of web sites, over https and at public domain names only. It remembers the last 1,000 domains, those
// without an icon too; but where no server answered, it asks again after a pause. Safe to share between threads.
class SiteIcons {
  public:
    using Send = std::function<net::ClientResponse(net::ClientRequest)>;

    SiteIcons(net::HttpClient& http, std::stop_token stop);
    // Sends its requests through this function.
    explicit SiteIcons(Send send, std::chrono::seconds pause_after_silence = std::chrono::minutes(1))
        : send_(std::move(send)), pause_after_silence_(pause_after_silence) {}

    // The icon of the domain or of a parent domain, as a `data:` address. Every failure gives nothing. Blocks for up to
    // 10 seconds.
    std::optional<std::string> favicon_for_domain(std::string_view domain);

  private:
    struct Known {
        std::optional<std::string> icon;
        Deadline until;
    };

    void remember(const std::string& domain, Known known);

    const Send send_;
    const std::chrono::seconds pause_after_silence_;
    std::mutex mutex_;
    std::map<std::string, Known> icons_;
    std::deque<std::string> oldest_first_;
};

}  // namespace tavro
