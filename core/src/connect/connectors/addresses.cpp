#include "connectors/addresses.h"

#include <fmt/format.h>

#include "base/error.h"
#include "base/json_view.h"
#include "base/text.h"
#include "connectors/connector.h"
#include "net/public_address.h"

namespace tavro {

namespace {

// A resolver that never answers must not keep the workspace's definitions locked.
constexpr std::chrono::seconds kLookUpLimit{20};
constexpr std::string_view kHowToAllow = " (a server that is started with TAVRO_ALLOW_LOCAL=1 allows it)";

}  // namespace

net::Url check_written_address(std::string_view text, std::string_view label, net::LocalAddresses local) {
    const auto url = net::parse_secure_address(text, net::LocalAddresses::allowed);
    if (!url || url->fragment()) refuse_address(label);
    if (!net::parse_secure_address(text, local)) refuse_address(label, kHowToAllow);
    return *url;
}

std::string check_address(std::string_view given, std::string_view label, net::LocalAddresses local,
                          const std::stop_token& cancel) {
    const auto text = trim(given);
    const auto url = check_written_address(text, label, local);
    try {
        net::check_public_host(url, local, cancel, deadline_after(kLookUpLimit));
    } catch (const net::ClientError& error) {
        if (error.kind() != net::Failure::AddressRefused) throw;
        throw Error(fmt::format("{}{}", error.what(), kHowToAllow));
    }
    return std::string(text);
}

void refuse_address(std::string_view label, std::string_view more) {
    throw Error(fmt::format("{}: an https address without credentials{}", label, more));
}

std::string origin_of(std::string_view address) {
    const auto url = net::Url::parse(address);
    return url ? url->origin() : std::string(address);
}

std::string mcp_server_of(std::string_view address) {
    const auto text = net::without_trailing_slashes(trim(address));
    const auto url = net::Url::parse(text);
    return url ? url->origin() + url->target() : std::string(text);
}

std::optional<std::string> host_of(const Json& address) {
    const auto url = address.is_string() ? net::Url::parse(address.text()) : std::nullopt;
    return url ? std::optional(url->host()) : std::nullopt;
}

std::optional<std::string> provider_host(const Json& spec) {
    return host_of(member(spec, is_mcp_connector(spec) ? "mcp_url" : "base_url"));
}

}  // namespace tavro
