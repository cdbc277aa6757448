#include "link/link_file.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include "base/error.h"
#include "base/files.h"
#include "base/sealed_box.h"

namespace tavro {

namespace {

// The label is part of the key: with another one, everybody is signed out.
constexpr std::string_view kKeyLabel = "tavro-gateway-link-file-v1";

}  // namespace

LinkFile::LinkFile(const std::filesystem::path& data_dir, std::string_view master_key)
    : path_(data_dir / "gateway-core.json"), key_(hmac_sha256(master_key, kKeyLabel)) {}

Json LinkFile::read() const {
    if (const auto kept = kept_.load()) return *kept;
    const auto plain = sealed_box::open(key_, read_if_present(path_).value_or(""));
    const auto value = plain ? parse_json(*plain) : std::nullopt;
    return value && value->is_object() ? *value : Json::object();
}

void LinkFile::change(const std::function<void(Json&)>& edit) { change(edit, &LinkFile::write); }

void LinkFile::change_or_keep(const std::function<void(Json&)>& edit) { change(edit, &LinkFile::write_or_keep); }

void LinkFile::change(const std::function<void(Json&)>& edit, void (LinkFile::*save)(const Json&)) {
    const std::lock_guard lock(mutex_);
    const auto before = read();
    auto after = before;
    edit(after);
    if (after != before) (this->*save)(after);
}

void LinkFile::write_kept() {
    if (!kept_.load()) return;
    const std::lock_guard lock(mutex_);
    if (const auto kept = kept_.load()) write_or_keep(*kept);
}

void LinkFile::write_or_keep(const Json& value) try { write(value); } catch (const Error& error) {
    spdlog::error("the sign-in to Tavro's service is only in memory: {}", error.what());
    kept_ = std::make_shared<const Json>(value);
}

void LinkFile::write(const Json& value) {
    write_file(path_, sealed_box::seal(key_, json_text(value)));
    kept_.store(nullptr);
}

void LinkFile::remove() {
    const std::lock_guard lock(mutex_);
    std::error_code error;
    std::filesystem::remove(path_, error);
    if (error) throw Error(fmt::format("cannot remove {}: {}", path_.string(), error.message()));
    kept_.store(nullptr);
}

}  // namespace tavro
