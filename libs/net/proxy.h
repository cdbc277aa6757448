#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "net/url.h"

namespace tavro::net {

// The proxy through which requests to the address go, by the environment's variables as curl reads them: http_proxy,
// https_proxy and all_proxy, and the exceptions in no_proxy. Empty for none. This machine's own servers are never asked
// through one.
std::string proxy_for(const Url& url);

// Whether that proxy looks the host up, and this machine need not know it.
bool is_resolved_by_proxy(const Url& url);

// A proxy as libcurl takes it. Its errors quote the address, so the password stands apart.
struct ProxyAddress {
    std::string address;
    std::string credentials;  // "user:password", with escapes; empty for none
};
// Absent when the text, the value of such a variable, is no address of a proxy.
std::optional<ProxyAddress> read_proxy(std::string_view text);
// The variables that are set to such a text.
std::vector<std::string> misread_proxies();

}  // namespace tavro::net
