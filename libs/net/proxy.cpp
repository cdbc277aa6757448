#include "net/proxy.h"

#include <arpa/inet.h>
#include <fmt/format.h>

#include <algorithm>

#include "base/env.h"
#include "base/text.h"
#include "net/internal/address_range.h"
#include "net/url_host.h"

namespace tavro::net {

namespace {

// The value of the variable, which may be written in capitals too.
std::string variable(const std::string& name) {
    const auto value = env_or(name.c_str(), "");
    return value.empty() ? env_or(upper(name).c_str(), "") : value;
}

// "10.1.2.3", "10.0.0.0/8" or "fd00::/8".
bool covers_address(std::string_view exception, const std::string& address) {
    const int family = address.find(':') == address.npos ? AF_INET : AF_INET6;
    const int all_bits = family == AF_INET ? 32 : 128;
    const auto slash = std::min(exception.find('/'), exception.size());
    const auto bits = slash == exception.size() ? all_bits : parse_integer(exception.substr(slash + 1)).value_or(-1);
    AddressRange range{.prefix = {}, .bits = static_cast<int>(bits)};
    std::array<unsigned char, 16> wanted{};
    return bits >= 0 && bits <= all_bits && ::inet_pton(family, address.c_str(), wanted.data()) == 1 &&
           ::inet_pton(family, std::string(exception.substr(0, slash)).c_str(), range.prefix.data()) == 1 &&
           range.holds(wanted.data());
}

// A name stands for the names below it too, with or without a dot before it.
bool covers_name(std::string_view exception, std::string_view host) {
    const auto name = lower(without_last_dot(exception.substr(exception.starts_with('.') ? 1 : 0)));
    host = without_last_dot(host);
    return !name.empty() && (host == name || host.ends_with("." + name));
}

bool is_exception(const Url& url) {
    const auto exceptions = variable("no_proxy");
    if (exceptions == "*") return true;
    for (const auto& exception : split(replace_all(exceptions, " ", ","), ','))
        if (url.host_is_ip_address() ? covers_address(exception, url.bare_host()) : covers_name(exception, url.host()))
            return true;
    return false;
}

}  // namespace

std::string proxy_for(const Url& url) {
    if (url.host_is_loopback() || is_exception(url)) return {};
    // In capitals, a web server's HTTP_PROXY holds a header of whoever calls its programs.
    const auto own = url.scheme() == "http" ? env_or("http_proxy", "") : variable("https_proxy");
    return own.empty() ? variable("all_proxy") : own;
}

bool is_resolved_by_proxy(const Url& url) {
    const auto proxy = ascii_lower(proxy_for(url));
    // These protocols take addresses only.
    const auto is = [&](std::string_view scheme) { return proxy.starts_with(scheme); };
    return !proxy.empty() && !url.host_is_ip_address() && !is("socks://") && !is("socks4://") && !is("socks5://");
}

std::optional<ProxyAddress> read_proxy(std::string_view text) {
    constexpr std::string_view kSchemes[] = {"http", "https", "socks", "socks4", "socks4a", "socks5", "socks5h"};
    const auto mark = text.find("://");
    const auto rest = text.substr(mark == text.npos ? 0 : mark + 3);
    const auto url = Url::parse(fmt::format("{}://{}", mark == text.npos ? "http" : text.substr(0, mark), rest));
    // A password that holds one of "/?#" without an escape ends the host too early.
    if (!url || std::ranges::count(kSchemes, url->scheme()) == 0 || url->target() != "/" || url->fragment())
        return std::nullopt;
    // The port stays as it is written, since libcurl has defaults of its own for proxies.
    return ProxyAddress{.address = fmt::format("{}://{}", url->scheme(), rest.substr(rest.rfind('@') + 1)),
                        .credentials = url->user_info().value_or("")};
}

std::vector<std::string> misread_proxies() {
    std::vector<std::string> misread;
    for (const auto* name : {"http_proxy", "https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})
        if (const auto text = env_or(name, ""); !text.empty() && !read_proxy(text)) misread.emplace_back(name);
    return misread;
}

}  // namespace tavro::net
