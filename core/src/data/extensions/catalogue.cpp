#include "extensions/catalogue.h"

#include <algorithm>

#include "base/json_view.h"
#include "meaning/model.h"

namespace tavro {

namespace {

// Keeps the sum of the sizes in a test registry from overflowing.
constexpr std::int64_t kLargestFile = std::int64_t{1} << 40;

ExtensionEntry search_by_meaning() {
    const auto file = [](const std::string& name, std::int64_t bytes, const char* sha256) {
        const auto url = "https://huggingface.co/sentence-transformers/" + std::string(kMeaningModelName) +
                         "/resolve/e8f8c211226b894fcb81acc59f3b34ba3efd5f42/" + name;
        return ExtensionFile{.name = name, .url = url, .sha256 = sha256, .bytes = bytes};
    };
    return {
        .id = std::string(kMeaningExtension),
        .name = "Search by meaning",
        .purpose = "Find what was said by meaning, in English or French, without sending any text off this machine.",
        .version = "1",
        .files = {file("config.json", 645, "6300193cb75e01cf80c96decef7187dfb33094d97cc1490b7ead6ff134476e4e"),
                  file("tokenizer.json", 9081518, "2c3387be76557bd40970cec13153b3bbf80407865484b209e655e5e4729076b8"),
                  file("model.safetensors", 470641600,
                       "eaa086f0ffee582aeb45b36e34cdd1fe2d6de2bef61f8a559a1bbc9bd955917b")},
        .hosts = {".hf.co"}};
}

ExtensionEntry test_entry(JsonView element) {
    ExtensionEntry entry{.id = element.text("id"),
                         .name = element.text("name"),
                         .purpose = element.text("purpose"),
                         .version = "test",
                         .hosts = element.texts("hosts")};
    for (const JsonView file : element.list("files")) {
        entry.files.push_back({.name = file.text("name"),
                               .url = file.text("url"),
                               .sha256 = file.text("sha256"),
                               .bytes = file.count("bytes", 0, kLargestFile),
                               .unverified = file.flag("unverified")});
    }
    return entry;
}

}  // namespace

std::int64_t ExtensionEntry::bytes_total() const {
    std::int64_t total = 0;
    for (const auto& file : files) total += file.bytes;
    return total;
}

bool ExtensionEntry::available() const { return std::ranges::none_of(files, &ExtensionFile::unverified); }

std::vector<ExtensionEntry> extension_catalogue(std::string_view test_registry) {
    std::vector<ExtensionEntry> entries = {search_by_meaning()};
    const auto registry = parse_json(test_registry);
    if (!registry || !registry->is_array()) return entries;
    for (const JsonView element : *registry)
        std::erase_if(entries, [&](const ExtensionEntry& entry) { return entry.id == element.text("id"); });
    for (const JsonView element : *registry) entries.push_back(test_entry(element));
    return entries;
}

}  // namespace tavro
