#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// The optional parts of the server whose files are downloaded when a person asks for them.
namespace tavro {

struct ExtensionFile {
    std::string name;  // inside the extension's folder
    std::string url;
    std::string sha256;  // hexadecimal, in either case
    std::int64_t bytes = 0;
    bool unverified = false;
};

struct ExtensionEntry {
    std::string id, name, purpose, version;
    std::vector<ExtensionFile> files;  // downloaded in this order
    // Where a download may be redirected besides the files' own hosts. ".example.com" admits the hosts below that one.
    std::vector<std::string> hosts;

    std::int64_t bytes_total() const;
    // False when a file cannot be verified. Such an extension is never installed.
    bool available() const;
};

// The built-in entries. Those of a test registry, the text of a JSON array, replace them or follow them.
std::vector<ExtensionEntry> extension_catalogue(std::string_view test_registry);

}  // namespace tavro
