#pragma once

#include <string>

#include "net/url.h"

namespace tavro::net {

// The proxy through which requests to the address go, by the environment's variables as curl reads them: http_proxy,
// https_proxy and all_proxy, and the exceptions in no_proxy. Empty for none. This machine's own servers are never asked
// through one.
std::string proxy_for(const Url& url);

// Whether that proxy looks the host up, and this machine need not know it.
bool is_resolved_by_proxy(const Url& url);

}  // namespace tavro::net
