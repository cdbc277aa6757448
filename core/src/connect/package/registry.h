#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/json.h"

namespace tavro::net {
class HttpClient;
}

// The vendor's public store of connectors. A request that gets no usable answer is refused with a sentence for the
// agent.
namespace tavro {

// 1 to 40 characters of a-z, 0-9, "-" and "_": the name of a site or of an author.
bool is_registry_name(std::string_view name);

struct PackageAddress {
    std::string site;
    std::string author;
    std::optional<std::int64_t> version;  // absent: the latest
};

struct ConnectorRegistry {
    net::HttpClient& http;
    std::string address;
    std::stop_token cancel;

    // Gives the registry's answer, whose `approve_url` is a text.
    Json post_draft(const Json& draft) const;
    // Gives the registry's answer, whose `spec` is an object.
    Json fetch_package(const PackageAddress& address) const;
};

}  // namespace tavro
