#include "extensions/download.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>

#include "base/crypto.h"
#include "base/files.h"
#include "base/text.h"
#include "net/http.h"
#include "net/public_address.h"

namespace tavro {

namespace {

namespace fs = std::filesystem;

constexpr int kMostRedirects = 3;
constexpr std::chrono::seconds kConnectTimeout{15};
constexpr std::chrono::seconds kSilenceTimeout{60};
constexpr mode_t kEverybody = 0666;
constexpr const char* kStagingSuffix = ".tmp";
constexpr const char* kNotWritable = "A file cannot be written.";

// The person is told the sentence; the system's reason goes to the log.
template <typename Work>
auto or_else(const char* sentence, Work&& work) {
    try {
        return work();
    } catch (const std::runtime_error& error) {
        spdlog::warn("extension download: {}", error.what());
        throw Error(sentence);
    }
}

void remove_folder(const fs::path& folder) {
    std::error_code error;
    fs::remove_all(folder, error);
    if (error) spdlog::warn("cannot remove {}: {}", folder.string(), error.message());
}

// One file on its way to the disk. It gets its name only when its size and its digest are the expected ones.
class IncomingFile {
  public:
    IncomingFile(const ExtensionFile& expected, const fs::path& folder)
        : expected_(expected),
          target_(folder / expected.name),
          file_(or_else(kNotWritable, [&] { return TemporaryFile(target_, kEverybody); })) {}

    void append(std::string_view piece) {
        received_ += std::ssize(piece);
        if (received_ > expected_.bytes) throw Error("A file is larger than announced: refused. Nothing was kept.");
        digest_.add(piece);
        or_else(kNotWritable, [&] { file_.append(piece); });
    }

    void verify_and_keep() {
        if (received_ != expected_.bytes) throw Error("The download is incomplete. Nothing was kept.");
        if (hex(digest_.finish()) != ascii_lower(expected_.sha256))
            throw Error("A file does not match its expected fingerprint: refused. Nothing was kept.");
        or_else("A file cannot be put in place.", [&] { file_.keep_as(target_); });
    }

  private:
    const ExtensionFile& expected_;
    const fs::path target_;
    TemporaryFile file_;
    Sha256Stream digest_;
    std::int64_t received_ = 0;
};

// Only the body of a success is read, so that of a redirect never reaches the file.
net::Response fetch(const Downloader& downloader, const net::Url& url, IncomingFile& file) {
    const auto write = [&](std::string_view piece) {
        file.append(piece);
        downloader.on_progress(std::ssize(piece));
        return true;
    };
    try {
        return downloader.http.send({.url = url.text(),
                                     .timeout = net::kNoTimeout,
                                     .connect_timeout = kConnectTimeout,
                                     .silence_timeout = kSilenceTimeout,
                                     .cancel = downloader.cancel,
                                     .on_head = net::is_success,
                                     .on_body = write,
                                     .public_only = true});
    } catch (const net::ClientError& error) {
        if (error.kind() == net::Failure::Cancelled) throw Error("cancelled");
        spdlog::warn("extension download from {}: {}", url.host(), error.what());
        throw Error(error.head() ? "The download was cut. Nothing was kept."
                                 : "The download server could not be reached.");
    }
}

void verified_download(const Downloader& downloader, const ExtensionFile& expected, net::Url url,
                       const std::vector<std::string>& hosts, const fs::path& folder) {
    IncomingFile file(expected, folder);
    for (int redirects = 1;; ++redirects) {
        const auto answer = fetch(downloader, url, file);
        if (net::is_success(answer)) return file.verify_and_keep();
        if (answer.status / 100 != 3)
            throw Error(fmt::format("The download server answered {}. Nothing was kept.", answer.status));
        const auto target = url.resolve(net::visible_header(answer.headers, "location").value_or(""));
        if (redirects > kMostRedirects || !target ||
            !redirect_allowed(*target, hosts, downloader.http.local_addresses()))
            throw Error("The download was sent to another server: refused. Nothing was kept.");
        url = *target;
    }
}

void download_files(const Downloader& downloader, const ExtensionEntry& entry, const fs::path& folder) {
    std::vector<std::string> hosts;
    for (const auto& host : entry.hosts) hosts.push_back(ascii_lower(host));
    for (const auto& file : entry.files) {
        const auto url = net::Url::parse(file.url).value();
        hosts.push_back(url.host());
        verified_download(downloader, file, url, hosts, folder);
    }
    if (downloader.cancel.stop_requested()) throw Error("cancelled");
}

}  // namespace

bool download_url_allowed(const net::Url& url, net::LocalAddresses local) {
    return url.scheme() == "https" || (url.scheme() == "http" && local == net::LocalAddresses::allowed);
}

bool redirect_allowed(const net::Url& target, const std::vector<std::string>& hosts, net::LocalAddresses local) {
    return download_url_allowed(target, local) && std::ranges::any_of(hosts, [&](const std::string& host) {
               return host.starts_with('.') ? target.host().ends_with(host) : target.host() == host;
           });
}

void install_extension_files(const fs::path& extensions, const ExtensionEntry& entry, const Downloader& downloader) {
    const auto folder = extensions / entry.id, staging = extensions / (entry.id + kStagingSuffix);
    remove_folder(staging);
    or_else("the extension folder cannot be created", [&] { fs::create_directories(staging); });
    try {
        download_files(downloader, entry, staging);
        remove_folder(folder);
        or_else("the files could not be put in place", [&] {
            fs::rename(staging, folder);
            flush_folder_of(folder);
        });
    } catch (...) {
        remove_folder(staging);
        throw;
    }
}

bool has_extension_files(const fs::path& extensions, const ExtensionEntry& entry) {
    return std::ranges::all_of(entry.files, [&](const auto& file) {
        std::error_code missing;
        const auto size = fs::file_size(extensions / entry.id / file.name, missing);
        return !missing && size == static_cast<std::uintmax_t>(file.bytes);
    });
}

void remove_extension_files(const fs::path& extensions, const std::string& id) {
    remove_folder(extensions / id);
    remove_folder(extensions / (id + kStagingSuffix));
}

void remove_staging_folders(const fs::path& extensions) {
    // A folder that cannot be listed, or was never made, has nothing to remove.
    std::error_code error;
    for (fs::directory_iterator entry(extensions, error), end; !error && entry != end; entry.increment(error))
        if (entry->path().string().ends_with(kStagingSuffix)) remove_folder(entry->path());
}

}  // namespace tavro
