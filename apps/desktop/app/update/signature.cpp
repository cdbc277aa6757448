// The formats of minisign. A key file is a comment line and the base64 of "Ed", 8 bytes of key id and the 32 bytes of
// an Ed25519 key. A signature file has four lines:
//   untrusted comment: <text>
//   base64 of "ED", the key id and the signature of the file's BLAKE2b-512 digest
//   trusted comment: <text>
//   base64 of the signature of the first signature followed by the trusted comment
#include "app/update/signature.h"

#include <fmt/format.h>
#include <openssl/evp.h>

#include <fstream>
#include <memory>

#include "base/crypto.h"
#include "base/error.h"
#include "base/text.h"

namespace tavro::desktop {

namespace {

constexpr std::string_view kKeyMark = "Ed";
constexpr std::string_view kSignatureMark = "ED";
constexpr std::string_view kUntrustedComment = "untrusted comment:";
constexpr std::string_view kTrustedComment = "trusted comment: ";
constexpr std::size_t kIdSize = 8;
constexpr std::size_t kKeySize = 32;
constexpr std::size_t kSignatureSize = 64;

using DigestContext = std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)>;

const unsigned char* raw(std::string_view bytes) { return reinterpret_cast<const unsigned char*>(bytes.data()); }

// The bytes of a key or a signature line, after the mark and the key id.
struct MarkedLine {
    std::string key_id;
    std::string value;
};

std::optional<MarkedLine> read_marked_line(std::string_view line, std::string_view mark, std::size_t value_size) {
    const auto bytes = unbase64(trim(line)).value_or("");
    if (!bytes.starts_with(mark) || bytes.size() != mark.size() + kIdSize + value_size) return std::nullopt;
    return MarkedLine{bytes.substr(mark.size(), kIdSize), bytes.substr(mark.size() + kIdSize)};
}

std::string key_line(std::string_view text) {
    const auto decoded = unbase64(trim(text)).value_or("");
    return split(trim(decoded.starts_with(kUntrustedComment) ? decoded : text), '\n').back();
}

std::string blake2b_of(const std::filesystem::path& file) {
    const DigestContext context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    bool sound = context && EVP_DigestInit_ex(context.get(), EVP_blake2b512(), nullptr) == 1;
    std::ifstream source(file, std::ios::binary);
    for (char buffer[65536]; sound && source;) {
        source.read(buffer, sizeof buffer);
        sound = EVP_DigestUpdate(context.get(), buffer, static_cast<std::size_t>(source.gcount())) == 1;
    }
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    if (!sound || !source.eof() || EVP_DigestFinal_ex(context.get(), digest, &size) != 1)
        throw Error(fmt::format("cannot read {}", file.string()));
    return {digest, digest + size};
}

bool ed25519_signed(std::string_view public_key, std::string_view message, std::string_view signature) {
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, raw(public_key), public_key.size()), EVP_PKEY_free);
    const DigestContext context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    return key && context && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), raw(signature), signature.size(), raw(message), message.size()) == 1;
}

}  // namespace

UpdateKey::UpdateKey(std::string_view text) {
    auto key = is_blank(text) ? std::nullopt : read_marked_line(key_line(text), kKeyMark, kKeySize);
    if (!key) throw Error("the update key is not a minisign public key");
    id_ = std::move(key->key_id);
    public_key_ = std::move(key->value);
}

std::string UpdateKey::verify(const std::filesystem::path& file, std::string_view signature_text) const {
    const auto lines = split(replace_all(signature_text, "\r\n", "\n"), '\n');
    const bool complete = lines.size() >= 4 && lines[2].starts_with(kTrustedComment);
    const auto signature = complete ? read_marked_line(lines[1], kSignatureMark, kSignatureSize) : std::nullopt;
    if (!signature) throw Error("the signature is not a minisign signature");
    if (signature->key_id != id_) throw Error("the signature was made with another key");
    if (!ed25519_signed(public_key_, blake2b_of(file), signature->value))
        throw Error("the signature does not match the archive");

    auto comment = lines[2].substr(kTrustedComment.size());
    if (!ed25519_signed(public_key_, signature->value + comment, unbase64(trim(lines[3])).value_or("")))
        throw Error("the signature does not match its trusted comment");
    return comment;
}

}  // namespace tavro::desktop
