#include "transfer/key_check.h"

#include <openssl/evp.h>

#include <fstream>
#include <memory>

#include "base/crypto.h"

namespace tavro {

namespace {

// SQLCipher's form of a page: encrypted content, the 16 bytes with which its encryption began, and a check of 64 bytes.
// The first page begins with a salt in place of the 16 bytes by which plain SQLite files are known.
constexpr std::size_t kPage = 4096, kVector = 16, kCheck = 64, kSalt = 16;
constexpr std::size_t kContent = kPage - kVector - kCheck;

std::string decrypt(std::string_view key, std::string_view vector, std::string_view text) {
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(EVP_CIPHER_CTX_new(),
                                                                                 EVP_CIPHER_CTX_free);
    const auto bytes = [](std::string_view view) { return reinterpret_cast<const unsigned char*>(view.data()); };
    std::string plain(text.size() + kVector, '\0');
    int size = 0;
    if (!cipher || EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_cbc(), nullptr, bytes(key), bytes(vector)) != 1 ||
        EVP_CIPHER_CTX_set_padding(cipher.get(), 0) != 1 ||
        EVP_DecryptUpdate(cipher.get(), reinterpret_cast<unsigned char*>(plain.data()), &size, bytes(text),
                          static_cast<int>(text.size())) != 1)
        throw Error("the file cannot be decrypted");
    plain.resize(static_cast<std::size_t>(size));
    return plain;
}

// The size of its pages, the bytes that each leaves to SQLCipher, and three numbers that every SQLite file has.
bool is_file_header(std::string_view rest) {
    return rest.starts_with(std::string_view("\x10\0", 2)) && rest.substr(4, 4) == "\x50\x40\x20\x20";
}

}  // namespace

bool key_is_wrong(const TransferFile& file) {
    std::ifstream source(file.path, std::ios::binary);
    std::string page(kPage, '\0');
    // What is shorter than a page tells nothing of its key.
    if (!source.read(page.data(), kPage)) return false;
    const std::string_view whole = page;
    return !is_file_header(
        decrypt(unhex(file.key).value(), whole.substr(kContent, kVector), whole.substr(kSalt, kContent - kSalt)));
}

}  // namespace tavro
