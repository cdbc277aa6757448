#include "link/link_file.h"

#include <fmt/format.h>

#include "base/error.h"
#include "base/files.h"

namespace tavro {

namespace {

// The label is part of the key: with another one, everybody is signed out.
constexpr std::string_view kKeyLabel = "tavro-gateway-link-file-v1";
constexpr std::size_t kNonceBytes = 12;

std::string bytes_or_nothing(const std::filesystem::path& file) {
    try {
        return read_file(file);
    } catch (const Error&) {
        return {};
    }
}

}  // namespace

LinkFile::LinkFile(const std::filesystem::path& data_dir, std::string_view master_key)
    : path_(data_dir / "gateway-core.json"), key_(hmac_sha256(master_key, kKeyLabel)) {}

Json LinkFile::read() const {
    const auto stored = bytes_or_nothing(path_);
    if (stored.size() <= kNonceBytes) return Json::object();
    const std::string_view bytes = stored;
    const auto plain = aes_gcm_open({bytes_of(key_), bytes.substr(0, kNonceBytes)}, bytes.substr(kNonceBytes));
    const auto value = plain ? parse_json(*plain) : std::nullopt;
    return value && value->is_object() ? *value : Json::object();
}

void LinkFile::change(const std::function<void(Json&)>& edit) {
    const std::lock_guard lock(mutex_);
    const auto before = read();
    auto after = before;
    edit(after);
    if (after == before) return;
    const auto nonce = random_bytes(kNonceBytes);
    write_file(path_, nonce + aes_gcm_seal({bytes_of(key_), nonce}, json_text(after)));
}

void LinkFile::remove() {
    const std::lock_guard lock(mutex_);
    std::error_code error;
    std::filesystem::remove(path_, error);
    if (error) throw Error(fmt::format("cannot remove {}: {}", path_.string(), error.message()));
}

}  // namespace tavro
