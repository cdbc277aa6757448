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

// An exported file begins with the first pages of its tables and indexes, so these are enough.
constexpr int kPagesTried = 32;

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

std::size_t number_at(std::string_view text, std::size_t place) {
    return static_cast<unsigned char>(text[place]) * 256U + static_cast<unsigned char>(text[place + 1]);
}

// The size of its pages, the bytes that each leaves to SQLCipher, and three numbers that every SQLite file has.
bool is_file_header(std::string_view rest) {
    return number_at(rest, 0) == kPage && rest.substr(4, 4) == std::string_view("\x50\x40\x20\x20", 4);
}

// The head of a page of a table or an index: its kind, its first gap, its number of entries, where they begin, and the
// bytes lost between them. Of ten million random pages two look like one.
bool is_tree_page(std::string_view page) {
    const auto entries = number_at(page, 3), start = number_at(page, 5);
    return std::string_view("\x02\x05\x0a\x0d").find(page[0]) != std::string_view::npos &&
           number_at(page, 1) < kContent && start <= kContent && start >= 8 + 2 * entries &&
           static_cast<unsigned char>(page[7]) <= 60;
}

}  // namespace

bool key_is_wrong(const TransferFile& file) {
    const auto key = unhex(file.key).value();
    std::ifstream source(file.path, std::ios::binary);
    std::string page(kPage, '\0');
    for (int i = 0; i < kPagesTried && source.read(page.data(), kPage); ++i) {
        const std::string_view whole = page, vector = whole.substr(kContent, kVector);
        const auto start = i == 0 ? kSalt : 0;
        const auto plain = decrypt(key, vector, whole.substr(start, kContent - start));
        if (i == 0 ? is_file_header(plain) : is_tree_page(plain)) return false;
    }
    // What is shorter than a page tells nothing of its key.
    return std::filesystem::file_size(file.path) >= kPage;
}

}  // namespace tavro
