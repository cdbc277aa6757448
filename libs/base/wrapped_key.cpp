/*
 * Derives a key from the share's decoded bytes and seals the master key with it, as base64url
 * text. unwrap derives the same key again, so it needs the very share that wrap was given.
 */
#include "base/wrapped_key.h"

#include "base/crypto.h"
#include "base/error.h"
#include "base/keychain.h"
#include "base/sealed_box.h"
#include "base/text.h"

namespace tavro::wrapped_key {

namespace {

// Every wrapped key depends on this label, so it never changes.
constexpr std::string_view kLabel = "tavro/vault-wrap/v1";

Digest derive_key(std::string_view share_bytes) { return hmac_sha256(share_bytes, kLabel); }

}  // namespace

std::string wrap(std::string_view share, std::string_view master_key) {
    const auto share_bytes = unbase64url(share);
    if (!share_bytes) throw Error("unreadable share");
    return base64url(sealed_box::seal(derive_key(*share_bytes), master_key));
}

std::optional<std::string> unwrap(std::string_view share, std::string_view wrapped) {
    const auto share_bytes = unbase64url(trim(share)), bytes = unbase64url(trim(wrapped));
    if (!share_bytes || !bytes) return std::nullopt;
    auto master_key = sealed_box::open(derive_key(*share_bytes), *bytes);
    // What opens must still have the form of a master key: the fixed length, and valid UTF-8.
    if (!master_key || master_key->size() != kMasterKeyLength || !valid_utf8(*master_key)) return std::nullopt;
    return master_key;
}

}  // namespace tavro::wrapped_key
