/*
 * Turns a random recovery key into text that a person can copy, and encrypts the master key under
 * it for a small JSON file. `wrap` and `unwrap` work on text alone and mirror each other, so the
 * derivation, the workspace and the member names must agree between them. `write`, `read` and
 * `remove` add the file in the given folder.
 */
#include "core/recovery.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/json_view.h"
#include "base/keychain.h"
#include "core/paths.h"

namespace tavro::desktop::recovery {

namespace {

// Every recovery file depends on this label, so it never changes.
constexpr std::string_view kLabel = "tavro/recovery/v1";
constexpr const char* kFileName = "key.recovery";
constexpr std::size_t kKeyBytes = 16;
constexpr std::size_t kNonceBytes = 12;
constexpr std::size_t kGroupSize = 4;
constexpr std::string_view kSeparators = "\t\n\f\r -";

// No salt goes in, so a recovery key gives the same encryption key each time; the nonce drawn in
// `wrap` is what differs between two files.
Digest derive_recovery_key(const RecoveryKey& key) { return hkdf_sha256(key.bytes, kLabel); }

}  // namespace

RecoveryKey RecoveryKey::draw() { return {random_bytes(kKeyBytes)}; }

// 16 bytes are 128 bits, which take 26 symbols of 5 bits: six groups of four and a last one of
// two, joined by hyphens.
std::string format(const RecoveryKey& key) {
    const auto symbols = base32(key.bytes);
    auto text = symbols.substr(0, kGroupSize);
    for (auto at = kGroupSize; at < symbols.size(); at += kGroupSize) text += '-' + symbols.substr(at, kGroupSize);
    return text;
}

std::optional<RecoveryKey> parse(std::string_view typed) {
    std::string symbols;
    for (const char symbol : typed) {
        if (kSeparators.find(symbol) != std::string_view::npos) continue;
        // Raises ASCII letters only; other characters pass unchanged and are left for `unbase32`
        // to judge.
        symbols += symbol >= 'a' && symbol <= 'z' ? static_cast<char>(symbol - 'a' + 'A') : symbol;
    }
    const auto bytes = unbase32(symbols);
    if (!bytes || bytes->size() != kKeyBytes) return std::nullopt;
    return RecoveryKey{*bytes};
}

std::string wrap(std::string_view master_key, const RecoveryKey& key, std::string_view workspace) {
    // Drawn afresh for each file, because AES-GCM loses its protection when a nonce is used twice
    // under one key.
    const auto nonce = random_bytes(kNonceBytes);
    const auto sealed = aes_gcm_seal({bytes_of(derive_recovery_key(key)), nonce, workspace}, master_key);
    return json_text({{"v", 1}, {"nonce", hex(nonce)}, {"ct", hex(sealed)}}) + '\n';
}

std::optional<std::string> unwrap(std::string_view file, const RecoveryKey& key, std::string_view workspace) {
    // Text that is not JSON becomes null, which has no members and so fails the checks below like
    // a file without them.
    const auto value = parse_json(file).value_or(Json());
    const JsonView members(value);
    const auto nonce = unhex(members.text("nonce")), sealed = unhex(members.text("ct"));
    if (members.maybe_integer("v") != 1 || !nonce || nonce->size() != kNonceBytes || !sealed) return std::nullopt;
    auto master_key = aes_gcm_open({bytes_of(derive_recovery_key(key)), *nonce, workspace}, *sealed);
    // Even a file that decrypts must yield hexadecimal text of the master key's length, or it
    // counts as not opened.
    if (!master_key || master_key->size() != kMasterKeyLength || !unhex(*master_key)) return std::nullopt;
    return master_key;
}

void write(const std::filesystem::path& folder, std::string_view master_key, const RecoveryKey& key,
           std::string_view workspace) {
    create_folder(folder);
    write_file(folder / kFileName, wrap(master_key, key, workspace));
}

std::variant<std::string, ReadFailure> read(const std::filesystem::path& folder, const RecoveryKey& key,
                                            std::string_view workspace) {
    const auto file = read_if_present(folder / kFileName);
    if (!file) return ReadFailure::Missing;
    if (auto master_key = unwrap(*file, key, workspace)) return std::move(*master_key);
    // Covers a wrong recovery key, another workspace and a damaged file alike, since `unwrap` does
    // not tell them apart.
    return ReadFailure::Rejected;
}

void remove(const std::filesystem::path& folder) { remove_if_present(folder / kFileName); }

}  // namespace tavro::desktop::recovery
