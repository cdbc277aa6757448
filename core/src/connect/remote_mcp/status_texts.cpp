#include "remote_mcp/status_texts.h"

#include <fmt/format.h>

#include <boost/url.hpp>

#include "base/text.h"

namespace tavro {

namespace {

std::string member_text(const Json& object, const char* name) {
    const auto& value = member(object, name);
    return value.is_string() ? value.get<std::string>() : "";
}

}  // namespace

std::string mcp_server_label(std::string_view connector, const Json& spec) {
    const auto url = member_text(spec, "mcp_url");
    const auto address = boost::urls::parse_uri(url);
    if (address && !address->host().empty()) return address->host();
    if (connector.size() > 4 && connector.starts_with("mcp_")) connector.remove_prefix(4);
    return replace_all(connector, "_", ".");
}

std::optional<std::string> mcp_state_sentence(std::string_view label, const Json& record) {
    const auto state = member_text(record, "state");
    const auto last_success = member_text(record, "last_ok_at");
    if (state == "unreachable") {
        return fmt::format("{} could not be reached{}", label,
                           last_success.empty() ? "" : fmt::format(" (last success {})", last_success));
    }
    if (state == "disconnected") return fmt::format("{} is disconnected", label);
    if (state == "needs_sign_in") return fmt::format("{} needs you to sign in again", label);
    if (state == "tools_changed") return fmt::format("{} changed what it offers. Check before the next read", label);
    return std::nullopt;
}

}  // namespace tavro
