#include "server/master_key.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <functional>
#include <iostream>

#include "base/crypto.h"
#include "base/env.h"
#include "base/error.h"
#include "base/keychain.h"
#include "base/text.h"
#include "base/wrapped_key.h"
#include "link/vault_unlock.h"
#include "store/layout.h"

namespace tavro {

namespace {

class KeyNotFound : public Error {
  public:
    using Error::Error;
};

KeychainName key_item() { return {.service = env_or("TAVRO_KEYCHAIN_SERVICE", kPlainKeyService)}; }

std::string key_from_standard_input() {
    std::string line;
    errno = 0;
    std::getline(std::cin, line);
    // std::cin reads through stdin and takes its errors for the end of the input.
    if (std::ferror(stdin))
        throw Error(fmt::format("cannot read the key from standard input: {}", std::strerror(errno)));
    const auto key = trim(line);
    if (key.size() != kMasterKeyLength || !unhex(key))
        throw Error("TAVRO_KEY_STDIN=1: the first line of standard input must be the 64-character master key");
    return std::string(key);
}

std::string create_key() {
    const auto key = random_hex(kMasterKeyLength / 2);
    const auto item = key_item();
    if (!keychain_add(item, key)) throw Error("the keychain refused the key");
    spdlog::info(
        "a new master key lies in the keychain, in the item '{}'. Keep a copy of it: without it nobody can "
        "read the data.",
        item.service);
    return key;
}

std::string key_from_keychain(const std::filesystem::path& data_dir, bool in_use) {
    KeychainItem found;
    try {
        found = keychain_find(key_item());
    } catch (const Error&) {
        if (!in_use) throw;
    }
    if (found.secret && found.secret->size() == kMasterKeyLength) return *found.secret;
    if (in_use) {
        throw KeyNotFound(fmt::format(
            "the data in {} is encrypted but its key cannot be found in the keychain: nothing is lost while you have a "
            "copy of the key",
            data_dir.string()));
    }
    // A locked keychain, or an item of another form, may hold the key of other data.
    if (!found.absent) throw Error("the keychain refused the key");
    return create_key();
}

// The desktop application hears the bare address, and shows it to the person.
void ask_to_open(int application, const std::string& address) {
    if (address.empty()) return;
    if (application >= 0) {
        ::dprintf(application, "%s\n", address.c_str());
    } else {
        std::cerr << "No browser could be opened. Open this address in one on this machine: " << address << std::endl;
    }
}

// Absent where the application protects no key.
std::optional<std::string> unlock_protected_key(const Settings& settings) {
    const auto wrapped = keychain_find({.service = kProtectedKeyService}).secret;
    const auto slug = keychain_find({.service = kProtectedKeyService, .account = kShareSlugAccount}).secret;
    if (!wrapped || !slug) return std::nullopt;
    std::cerr << "Your account protects this data: sign in through your browser." << std::endl;
    const auto share = ask_for_key_share(settings, *slug);
    if (share.status != UnlockOutcome::unlocked) throw Error(share.text);
    auto key = wrapped_key::unwrap(share.text, *wrapped);
    if (!key) throw Error("this account does not hold the key to this data");
    return key;
}

std::string find_master_key(const Settings& settings, bool for_existing_data) {
    if (settings.key_on_input) return key_from_standard_input();
    if (auto key = env("TAVRO_MASTER_KEY"); key && !key->empty()) return *key;
    if (!settings.local)
        throw Error("TAVRO_MASTER_KEY (or CORE_LOCAL=1 for the keychain, or TAVRO_KEY_STDIN=1) required");
    return key_from_keychain(settings.data_dir, for_existing_data || holds_data(settings.data_dir));
}

}  // namespace

std::string load_master_key(const Settings& settings) { return find_master_key(settings, false); }

std::string load_or_unlock_master_key(const Settings& settings) try {
    return find_master_key(settings, true);
} catch (const KeyNotFound&) {
    if (auto key = unlock_protected_key(settings)) return std::move(*key);
    throw;
}

UnlockOutcome ask_for_key_share(const Settings& settings, const std::string& slug) {
    std::signal(SIGPIPE, SIG_IGN);
    return vault_unlock(settings.account_service, settings.open, slug,
                        std::bind_front(ask_to_open, settings.ready_descriptor));
}

}  // namespace tavro
