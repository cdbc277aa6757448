#pragma once

#include <optional>
#include <string>
#include <string_view>

// The master key's item in the user's keychain, reached through the `security` tool. Both calls fail with the system's
// reason where that tool cannot be started.
namespace tavro {

struct KeychainItem {
    std::optional<std::string> secret;
    // True only when the keychain said that there is no such item. A locked keychain gives neither this nor a secret.
    bool absent = false;
};

KeychainItem keychain_find(std::string_view service);

// False unless the keychain took the secret and gives it back: data under a key that was not kept would be lost.
[[nodiscard]] bool keychain_add(std::string_view service, std::string_view secret);

}  // namespace tavro
