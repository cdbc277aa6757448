#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// Items of the user's keychain, reached through the `security` tool where PATH has one, else through `secret-tool`. A
// secret never stands among a tool's arguments, which every user of the machine can see. All calls fail with the
// system's reason where the tool cannot be started.
namespace tavro {

// The service of the item that holds the master key itself.
inline constexpr const char* kPlainKeyService = "tavro-data";
inline constexpr std::size_t kMasterKeyLength = 64;
// That of the items which the desktop application puts in its place to protect it: the wrapped key and, under another
// account, the slug by which the account service knows its share.
inline constexpr const char *kProtectedKeyService = "tavro-data-protected", *kShareSlugAccount = "vault-slug";

struct KeychainName {
    std::string service;
    std::string account = "master-key";
    std::string label = "Tavro";
};

struct KeychainItem {
    std::optional<std::string> secret;
    // True only when the keychain said that there is no such item. A locked keychain gives neither this nor a secret.
    bool absent = false;
};

KeychainItem keychain_find(const KeychainName& name);

// Also true for an item of a locked keychain. Absent when the keychain does not answer.
std::optional<bool> keychain_exists(const KeychainName& name);

// Both are false unless the keychain took the secret and gives it back: data under a key that was not kept would be
// lost. `keychain_add` is for an item that was found absent, `keychain_put` also replaces one.
[[nodiscard]] bool keychain_add(const KeychainName& name, std::string_view secret);
[[nodiscard]] bool keychain_put(const KeychainName& name, std::string_view secret);

// True only when the keychain says afterwards that the item is gone. False also when there was none.
[[nodiscard]] bool keychain_delete(const KeychainName& name);

}  // namespace tavro
