#pragma once

#include <string>
#include <string_view>

#include "net/public_address.h"
#include "net/url.h"

// Web sites as a person's browser meets them. A site is named by its key, the registrable part of its host.
namespace tavro {

// "example.com" for app.example.com, and "example.co.uk" for app.example.co.uk.
std::string registrable_part(std::string_view host);

// The site key of an address. An IP address is its own key.
std::string site_of_host(const net::Url& address);

// The host by which a browser names the address's server.
std::string host_name(const net::Url& address);

// Whether the host is the site key or a name below it.
bool is_of_site(std::string_view host, std::string_view site);
bool is_of_site(const net::Url& address, std::string_view site);

// The address of a site that is learned or tried. Refuses with "site: not an address" and "site: only https addresses
// are accepted".
net::Url site_address(std::string_view text, net::LocalAddresses local);

// One of "ok", "denied" (refused, or sent to a sign-in page), "challenge" (a check for robots), "rate", "server",
// "http" (any other 4xx) and "error" (the status 0: no answer came).
std::string_view classify_browser_answer(int status, std::string_view content_type, std::string_view body,
                                         std::string_view final_address);

}  // namespace tavro
