#include "remote_mcp/server_notes.h"

#include "base/text.h"
#include "definitions/addresses.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestFailure = 200;

std::string sign_in_key(std::string_view workspace, std::string_view address) {
    return std::string(workspace).append(" ").append(mcp_server_of(address));
}

}  // namespace

void ServerNotes::record_server_failure(std::string_view address, std::string_view text) {
    const std::string kept(first_chars(text, kLongestFailure));
    put(server_failures_, mcp_server_of(address), kept.empty() ? std::nullopt : std::optional(kept));
}

std::string ServerNotes::last_server_failure(std::string_view address) const {
    return find(server_failures_, mcp_server_of(address)).value_or("");
}

void ServerNotes::record_sign_in_outcome(std::string_view workspace, std::string_view address,
                                         std::optional<std::string> outcome) {
    put(sign_in_outcomes_, sign_in_key(workspace, address), std::move(outcome));
}

std::optional<std::string> ServerNotes::last_sign_in_outcome(std::string_view workspace,
                                                             std::string_view address) const {
    return find(sign_in_outcomes_, sign_in_key(workspace, address));
}

void ServerNotes::put(Texts& texts, const std::string& key, std::optional<std::string> text) {
    const std::lock_guard lock(mutex_);
    if (text) {
        texts[key] = std::move(*text);
    } else {
        texts.erase(key);
    }
}

std::optional<std::string> ServerNotes::find(const Texts& texts, const std::string& key) const {
    const std::lock_guard lock(mutex_);
    const auto found = texts.find(key);
    return found == texts.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace tavro
