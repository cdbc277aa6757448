#include "base/crypto.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>

#include <bit>
#include <climits>
#include <memory>

#include "base/ascii.h"
#include "base/error.h"

namespace tavro {

namespace {

constexpr std::string_view kBase64 = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view kBase64Url = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
constexpr std::string_view kBase32 = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

// How many bits a letter stands for.
unsigned width_of(std::string_view alphabet) { return static_cast<unsigned>(std::countr_zero(alphabet.size())); }

std::string in_letters(std::string_view bytes, std::string_view alphabet) {
    const auto width = width_of(alphabet);
    std::string text;
    unsigned held = 0, bits = 0;
    for (const unsigned char byte : bytes) {
        held = held << 8 | byte;
        for (bits += 8; bits >= width; bits -= width) text += alphabet[(held >> (bits - width)) % alphabet.size()];
    }
    if (bits > 0) text += alphabet[(held << (width - bits)) % alphabet.size()];
    return text;
}

std::optional<std::string> from_letters(std::string_view text, std::string_view alphabet) {
    const auto width = width_of(alphabet);
    std::string bytes;
    unsigned held = 0, bits = 0;
    for (const char c : text) {
        const auto value = alphabet.find(c);
        if (value == alphabet.npos) return std::nullopt;
        held = held << width | static_cast<unsigned>(value);
        if ((bits += width) >= 8) bytes += static_cast<char>(held >> (bits -= 8));
    }
    // The bits that fill the last letter are zero, so that one value has one text.
    if (bits >= width || (held & ((1u << bits) - 1)) != 0) return std::nullopt;
    return bytes;
}

constexpr int kGcmKey = 32, kGcmNonce = 12, kGcmTag = 16;

const unsigned char* data_of(std::string_view bytes) { return reinterpret_cast<const unsigned char*>(bytes.data()); }

// Encrypts and writes the tag, or decrypts and compares it. Absent when the tag is wrong.
std::optional<std::string> run_gcm(const GcmParameters& with, std::string_view input, std::string& tag, bool encrypt) {
    if (with.key.size() != kGcmKey || with.nonce.size() != kGcmNonce || input.size() > INT_MAX)
        throw Error("AES-256-GCM takes a key of 32 bytes, a nonce of 12 and less than 2 GB of text");
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(EVP_CIPHER_CTX_new(),
                                                                                 EVP_CIPHER_CTX_free);
    std::string output(input.size(), '\0');
    auto* to = reinterpret_cast<unsigned char*>(output.data());
    int size = 0;
    const auto update = [&](unsigned char* target, std::string_view bytes) {
        return bytes.empty() ||
               EVP_CipherUpdate(cipher.get(), target, &size, data_of(bytes), static_cast<int>(bytes.size()));
    };
    const auto pass_tag = [&](int direction) {
        if (!EVP_CIPHER_CTX_ctrl(cipher.get(), direction, kGcmTag, tag.data()))
            throw Error("AES-256-GCM is not available");
    };
    if (!cipher ||
        !EVP_CipherInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, data_of(with.key), data_of(with.nonce), encrypt) ||
        !update(nullptr, with.associated) || !update(to, input))
        throw Error("AES-256-GCM is not available");
    if (!encrypt) pass_tag(EVP_CTRL_GCM_SET_TAG);
    if (!EVP_CipherFinal_ex(cipher.get(), to + output.size(), &size)) return std::nullopt;
    if (encrypt) pass_tag(EVP_CTRL_GCM_GET_TAG);
    return output;
}

void check_digest(bool succeeded) {
    if (!succeeded) throw Error("a SHA-256 digest cannot be computed");
}

}  // namespace

Digest sha256(std::string_view bytes) {
    // OpenSSL would otherwise look for the algorithm at every call, which takes longer than a short text.
    static const EVP_MD* const algorithm = EVP_MD_fetch(nullptr, "SHA256", nullptr);
    Digest digest;
    check_digest(EVP_Digest(bytes.data(), bytes.size(), digest.data(), nullptr, algorithm, nullptr) == 1);
    return digest;
}

Sha256Stream::Sha256Stream() : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    check_digest(context_ && EVP_DigestInit_ex(context_.get(), EVP_sha256(), nullptr) == 1);
}

void Sha256Stream::add(std::string_view bytes) {
    check_digest(EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size()) == 1);
}

Digest Sha256Stream::finish() {
    Digest digest;
    check_digest(EVP_DigestFinal_ex(context_.get(), digest.data(), nullptr) == 1);
    return digest;
}

Digest hmac_sha256(std::string_view key, std::string_view message) {
    Digest digest;
    unsigned size = 0;
    if (!HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()),
              reinterpret_cast<const unsigned char*>(message.data()), message.size(), digest.data(), &size))
        throw Error("HMAC-SHA256 is not available");
    return digest;
}

std::string random_bytes(std::size_t count) {
    std::string bytes(count, '\0');
    if (RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(count)) != 1)
        throw Error("the system gives no random bytes");
    return bytes;
}

std::string random_hex(std::size_t byte_count) { return hex(random_bytes(byte_count)); }

std::string hex(std::string_view bytes) {
    static constexpr char kDigits[] = "0123456789abcdef";
    std::string text;
    text.reserve(bytes.size() * 2);
    for (const unsigned char byte : bytes) {
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    return text;
}

std::string hex(const Digest& digest) { return hex(bytes_of(digest)); }

std::optional<std::string> unhex(std::string_view text) {
    if (text.size() % 2) return std::nullopt;
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); i += 2) {
        const auto high = hex_digit(text[i]), low = hex_digit(text[i + 1]);
        if (!high || !low) return std::nullopt;
        bytes += static_cast<char>(*high << 4 | *low);
    }
    return bytes;
}

std::string base64(std::string_view bytes) {
    auto text = in_letters(bytes, kBase64);
    text.append((4 - text.size() % 4) % 4, '=');
    return text;
}

std::optional<std::string> unbase64(std::string_view text) {
    if (text.size() % 4 == 0 && text.ends_with('=')) text.remove_suffix(text.ends_with("==") ? 2 : 1);
    return from_letters(text, kBase64);
}

std::string base64url(std::string_view bytes) { return in_letters(bytes, kBase64Url); }

std::optional<std::string> unbase64url(std::string_view text) { return from_letters(text, kBase64Url); }

std::string base32(std::string_view bytes) { return in_letters(bytes, kBase32); }

std::optional<std::string> unbase32(std::string_view text) { return from_letters(text, kBase32); }

std::string aes_gcm_seal(const GcmParameters& parameters, std::string_view plain) {
    std::string tag(kGcmTag, '\0');
    const auto cipher_text = run_gcm(parameters, plain, tag, true).value();
    return cipher_text + tag;
}

std::optional<std::string> aes_gcm_open(const GcmParameters& parameters, std::string_view sealed) {
    if (sealed.size() < kGcmTag) return std::nullopt;
    std::string tag(sealed.substr(sealed.size() - kGcmTag));
    return run_gcm(parameters, sealed.substr(0, sealed.size() - kGcmTag), tag, false);
}

bool equal_digests(const Digest& a, const Digest& b) { return CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0; }

Digest hkdf_sha256(std::string_view keying_material, std::string_view info) {
    const auto extracted = hmac_sha256(std::string(Digest().size(), '\0'), keying_material);
    return hmac_sha256(bytes_of(extracted), std::string(info) + '\1');
}

}  // namespace tavro
