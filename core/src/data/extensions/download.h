#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <stop_token>
#include <string>
#include <vector>

#include "extensions/catalogue.h"
#include "net/client.h"
#include "net/url.h"

// Fetches the files of an extension, and keeps them only when every byte is what the catalogue expects. Each failure is
// a sentence for the person, or "cancelled".
namespace tavro {

// https, and http too where local addresses are allowed.
bool download_url_allowed(const net::Url& url, net::LocalAddresses local);

// Whether a download may be redirected there. The hosts are in lower case.
bool redirect_allowed(const net::Url& target, const std::vector<std::string>& hosts, net::LocalAddresses local);

struct Downloader {
    net::HttpClient& http;
    std::stop_token cancel;
    // Is told the size of each piece that was written.
    std::function<void(std::int64_t bytes)> on_progress;
};

// Downloads all files into the folder "<id>.tmp", flushes them to the disk and renames that folder to "<id>". A failure
// leaves nothing behind. The names and addresses of the files must have been checked.
void install_extension_files(const std::filesystem::path& extensions, const ExtensionEntry& entry,
                             const Downloader& downloader);

// Whether every file is there in its full size.
bool has_extension_files(const std::filesystem::path& extensions, const ExtensionEntry& entry);

// Removes both folders. A failure is logged.
void remove_extension_files(const std::filesystem::path& extensions, const std::string& id);

// Removes what downloads of an earlier run have left. A failure is logged.
void remove_staging_folders(const std::filesystem::path& extensions);

}  // namespace tavro
