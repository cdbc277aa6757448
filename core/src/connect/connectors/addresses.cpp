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

}  // namespace

std::string check_address(std::string_view given, std::string_view label, net::LocalAddresses local,
                          const std::stop_token& cancel) {
    const auto text = trim(given);
    const auto url = net::parse_secure_address(text, local);
    if (!url || url->fragment()) refuse_address(label);
    net::check_public_host(url->host(), url->port(), local, cancel, deadline_after(kLookUpLimit));
    return std::string(text);
}

void refuse_address(std::string_view label) {
    throw Error(fmt::format("{}: an https address without credentials", label));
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
    const auto url = address.is_string() ? net::Url::parse(address.get_ref<const std::string&>()) : std::nullopt;
    return url ? std::optional(url->host()) : std::nullopt;
}

std::optional<std::string> provider_host(const Json& spec) {
    return host_of(member(spec, is_mcp_connector(spec) ? "mcp_url" : "base_url"));
}

}  // namespace tavro
