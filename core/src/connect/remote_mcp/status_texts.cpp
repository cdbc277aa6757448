#include "remote_mcp/status_texts.h"

#include <fmt/format.h>

#include "base/text.h"
#include "net/url.h"

namespace tavro {

std::string mcp_server_label(std::string_view connector, JsonView spec) {
    if (const auto url = net::Url::parse(spec.text("mcp_url"))) return url->host();
    if (connector.size() > 4 && connector.starts_with("mcp_")) connector.remove_prefix(4);
    return replace_all(connector, "_", ".");
}

std::optional<std::string> mcp_state_sentence(std::string_view label, JsonView record) {
    const auto state = record.text("state");
    const auto last_success = record.text("last_ok_at");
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
