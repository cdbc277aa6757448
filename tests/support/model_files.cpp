/*
 * Installs a three-file model from the source tree into a store, offers the same files through a
 * scripted peer, and takes weights files apart so that tests can rewrite them. The registry hashes
 * the files when it is made and serving reads them separately, so the folder must not change in
 * between.
 */
#include "support/model_files.h"

#include <cstring>

#include "base/files.h"
#include "meaning/model.h"
#include "support/programs.h"

namespace tavro::test {

namespace {

constexpr const char* kFiles[] = {"config.json", "tokenizer.json", "model.safetensors"};

}  // namespace

std::filesystem::path small_model_folder() { return source_file("tests/data/small_model"); }

void install_small_model(Store& store) {
    const auto folder = extensions_folder(store) / "semantic_search";
    std::filesystem::create_directories(folder);
    // copy_file throws when the target exists, so this works once per store.
    for (const char* name : kFiles) std::filesystem::copy_file(small_model_folder() / name, folder / name);
}

Json model_registry(const Peer& peer, const std::filesystem::path& folder) {
    Json files = Json::array();
    for (const std::string name : kFiles) {
        const auto bytes = read_file(folder / name);
        files.push_back(
            {{"name", name}, {"url", peer.url("/" + name)}, {"sha256", hex(sha256(bytes))}, {"bytes", bytes.size()}});
    }
    return Json::array({{{"id", "semantic_search"}, {"name", "Small model"}, {"files", files}}});
}

void serve_model(Peer& peer, const std::filesystem::path& folder) {
    for (const std::string name : kFiles) peer.on("/" + name, Reply::text(read_file(folder / name)));
}

WeightsFile WeightsFile::read(const std::filesystem::path& file) {
    const auto bytes = read_file(file);
    std::uint64_t size;
    // The first 8 bytes hold the header's length, so the data starts at 8 + size.
    std::memcpy(&size, bytes.data(), sizeof size);
    return {.header = parse_json(bytes.substr(8, size)).value(), .data = bytes.substr(8 + size)};
}

void WeightsFile::write(const std::filesystem::path& file, std::size_t misalignment) const {
    // JSON allows trailing spaces. With misalignment 4, a text of 61 bytes grows to 68 and the
    // data starts at 76, which is 4 past 72. The misalignment must be below 8, or the loop never
    // ends.
    auto text = json_text(header);
    while (text.size() % 8 != misalignment) text += ' ';
    const std::uint64_t size = text.size();
    write_file(file, std::string(reinterpret_cast<const char*>(&size), sizeof size) + text + data);
}

}  // namespace tavro::test
