#include "favicon/site_icons.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "base/text.h"
#include "base/version.h"
#include "favicon/icon_formats.h"
#include "net/http.h"
#include "net/url.h"

namespace tavro {

namespace {

constexpr std::size_t kLargestPage = 200'000;
constexpr int kMostRequests = 3;
constexpr std::size_t kRememberedDomains = 1000;
constexpr std::chrono::duration<double> kLongestRequest{4}, kLongestSearch{10};

// One look-up. A page may name any number of icons, each behind redirects, so all its requests share one deadline.
struct Search {
    const SiteIcons::Send& send;
    const Deadline deadline = deadline_after(kLongestSearch);
    bool was_answered = false;  // by any server, which tells a site without an icon from a network that is down

    std::chrono::milliseconds time_for_request() const {
        const auto left = std::min<std::chrono::duration<double>>(kLongestRequest, deadline - Deadline::clock::now());
        return std::chrono::duration_cast<std::chrono::milliseconds>(left);
    }
};

// The body at the address, or behind its redirects. A site that cannot be reached simply has no icon.
std::optional<std::string> icon_fetch(Search& search, std::optional<net::Url> url, std::size_t cap,
                                      net::OverCap over_cap) try {
    for (int sent = 0; sent < kMostRequests; ++sent) {
        const auto time = search.time_for_request();
        if (time.count() <= 0 || !url || url->scheme() != "https" || !valid_dns_name(url->host())) break;
        auto answer = search.send({.url = url->text(),
                                   .headers = {{"user-agent", fmt::format("{} (favicon)", kUserAgent)}},
                                   .timeout = time,
                                   .max_bytes = cap,
                                   .over_cap = over_cap,
                                   .on_head = net::is_success,
                                   .public_only = true});
        search.was_answered = true;
        if (net::is_success(answer)) return std::move(answer.body);
        const auto location = net::visible_header(answer.headers, "location");
        if (answer.status / 100 != 3 || !location) break;
        url = url->resolve(*location);
    }
    return std::nullopt;
} catch (const net::ClientError&) {
    return std::nullopt;
}

std::optional<std::string> icon_of_host(Search& search, const std::string& host) {
    const auto home = net::Url::parse("https://" + host + "/");
    if (!home || !valid_dns_name(host)) return std::nullopt;
    auto links = icon_links(clean_utf8(icon_fetch(search, home, kLargestPage, net::OverCap::Cut).value_or("")));
    links.push_back("/favicon.ico");
    for (const auto& link : links) {
        const auto bytes = icon_fetch(search, home->resolve(link), kLargestIcon, net::OverCap::Refuse);
        if (auto icon = icon_data_url(bytes.value_or(""))) return icon;
    }
    return std::nullopt;
}

}  // namespace

SiteIcons::SiteIcons(net::HttpClient& http, std::stop_token stop)
    : SiteIcons([&http, stop](net::ClientRequest request) {
          request.cancel = stop;
          return http.send(request);
      }) {}

std::optional<std::string> SiteIcons::favicon_for_domain(std::string_view domain) {
    const auto key = lower(trim(domain));
    if (!valid_dns_name(key)) return std::nullopt;
    {
        const std::lock_guard lock(mutex_);
        if (const auto known = icons_.find(key); known != icons_.end() && Deadline::clock::now() < known->second.until)
            return known->second.icon;
    }
    std::optional<std::string> icon;
    Search search{send_};
    for (const auto& host : domain_candidates(key))
        if (!icon) icon = icon_of_host(search, host);
    remember(key, {icon, search.was_answered ? Deadline::max() : Deadline::clock::now() + pause_after_silence_});
    return icon;
}

void SiteIcons::remember(const std::string& domain, Known known) {
    const std::lock_guard lock(mutex_);
    if (icons_.insert_or_assign(domain, std::move(known)).second) oldest_first_.push_back(domain);
    if (oldest_first_.size() <= kRememberedDomains) return;
    icons_.erase(oldest_first_.front());
    oldest_first_.pop_front();
}

}  // namespace tavro
