#include "server/master_key.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iostream>

#include "base/crypto.h"
#include "base/env.h"
#include "base/error.h"
#include "base/keychain.h"
#include "base/text.h"
#include "store/layout.h"

namespace tavro {

namespace {

constexpr std::size_t kKeyLength = 64;

KeychainName key_item() { return {.service = env_or("TAVRO_KEYCHAIN_SERVICE", kPlainKeyService)}; }

std::string key_from_standard_input() {
    std::string line;
    errno = 0;
    std::getline(std::cin, line);
    // std::cin reads through stdin and takes its errors for the end of the input.
    if (std::ferror(stdin))
        throw Error(fmt::format("cannot read the key from standard input: {}", std::strerror(errno)));
    const auto key = trim(line);
    if (key.size() != kKeyLength || !unhex(key))
        throw Error("TAVRO_KEY_STDIN=1: the first line of standard input must be the 64-character master key");
    return std::string(key);
}

std::string create_key() {
    const auto key = random_hex(kKeyLength / 2);
    const auto item = key_item();
    if (!keychain_add(item, key)) throw Error("the keychain refused the key");
    spdlog::info(
        "a new master key lies in the keychain, in the item '{}'. Keep a copy of it: without it nobody can "
        "read the data.",
        item.service);
    return key;
}

std::string key_from_keychain(const std::filesystem::path& data_dir) {
    const bool in_use = holds_data(data_dir);
    KeychainItem found;
    try {
        found = keychain_find(key_item());
    } catch (const Error&) {
        if (!in_use) throw;
    }
    if (found.secret && found.secret->size() == kKeyLength) return *found.secret;
    if (in_use) {
        throw Error(fmt::format(
            "the data in {} is encrypted but its key cannot be found in the keychain: nothing is lost while you have a "
            "copy of the key",
            data_dir.string()));
    }
    // A locked keychain, or an item of another form, may hold the key of other data.
    if (!found.absent) throw Error("the keychain refused the key");
    return create_key();
}

}  // namespace

std::string load_master_key(const Settings& settings) {
    if (settings.key_on_input) return key_from_standard_input();
    if (auto key = env("TAVRO_MASTER_KEY"); key && !key->empty()) return *key;
    if (!settings.local)
        throw Error("TAVRO_MASTER_KEY (or CORE_LOCAL=1 for the keychain, or TAVRO_KEY_STDIN=1) required");
    return key_from_keychain(settings.data_dir);
}

}  // namespace tavro
