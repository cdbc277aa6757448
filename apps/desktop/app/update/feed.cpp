/*
 * Asks the update feed for a version and, when it is higher than the running one, fetches the
 * archive with its signature, checks them and unpacks. The key and the feed's address are checked
 * before the first request, so a wrong setting fails without network traffic. One `Downloads`
 * serves the whole run and hands the same stop token to each request. A failure after the
 * `InstallationSwap` is made destroys it, and its work folder goes with it.
 */
#include "app/update/feed.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <array>

#include "app/update/signature.h"
#include "base/error.h"
#include "base/files.h"
#include "base/json_view.h"
#include "base/text.h"
#include "net/client.h"
#include "net/url.h"

namespace tavro::desktop {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t kMegabyte = 1024 * 1024;
constexpr std::size_t kMostTextBytes = kMegabyte;
constexpr std::size_t kMostArchiveBytes = 500 * kMegabyte;

using Version = std::array<std::uint64_t, 3>;

// The numbers compare from left to right as an array, so 1.10.0 is higher than 1.9.3, which a
// comparison of the texts would get wrong. A number too large for 64 bits does not match either
// and fails.
Version parse_version(std::string_view text) {
    Version numbers;
    if (!RE2::FullMatch(std::string(text), R"((\d+)\.(\d+)\.(\d+))", &numbers[0], &numbers[1], &numbers[2]))
        throw Error(fmt::format("the version '{}' is not three numbers", first_chars(text, 40)));
    return numbers;
}

net::Url feed_address(std::string_view text) {
    const auto url = net::Url::parse(text);
    if (!url || !(url->scheme() == "https" || (url->scheme() == "http" && url->host() == "127.0.0.1")))
        throw Error("the update feed must be an https address");
    return *url;
}

// The scheme must be the feed's own, so an https feed cannot send the download to plain http. The
// host may differ.
net::Url archive_address(std::string_view text, const net::Url& feed) {
    const auto url = net::Url::parse(text);
    if (!url || url->scheme() != feed.scheme())
        throw Error(fmt::format("the feed does not give the archive's address as an {} address", feed.scheme()));
    return *url;
}

class Downloads {
  public:
    explicit Downloads(std::stop_token cancel) : cancel_(std::move(cancel)) {}

    std::string text(const std::string& url) { return get({.url = url, .max_bytes = kMostTextBytes}).body; }

    void save(const std::string& url, const std::filesystem::path& target) {
        TemporaryFile file(target);
        std::size_t size = 0;
        // The size is counted before the piece is written, so the piece that crosses the limit
        // never reaches the file. An archive of exactly 500 MB passes.
        const auto append = [&](std::string_view piece) {
            size += piece.size();
            if (size > kMostArchiveBytes)
                throw Error(fmt::format("the archive is larger than {} MB", kMostArchiveBytes / kMegabyte));
            file.append(piece);
            return true;
        };
        get({.url = url, .timeout = 1h, .connect_timeout = 30s, .silence_timeout = 60s, .on_body = append});
        file.keep_as(target);
    }

  private:
    net::Response get(net::ClientRequest request) {
        request.cancel = cancel_;
        request.on_head = [](const net::Response& head) { return head.status == 200; };
        auto response = http_.send(request);
        if (response.status != 200) throw Error(fmt::format("{} answered HTTP {}", request.url, response.status));
        return response;
    }

    const std::stop_token cancel_;
    net::HttpClient http_;
};

}  // namespace

std::optional<Update> fetch_update(const Config& config, const std::stop_token& cancel) {
    const UpdateKey key(config.update_key);
    const auto feed = feed_address(config.update_feed);
    Downloads downloads(cancel);
    const auto offer = parse_json(downloads.text(feed.text()));
    if (!offer) throw Error("the feed is not JSON");
    const auto version = JsonView(*offer).text("version");
    // An equal version ends here too: 1.4.2 offered to 1.4.2 gives nothing, and no folder is made.
    if (parse_version(version) <= parse_version(config.version)) return std::nullopt;

    const auto address = archive_address(JsonView(*offer).text("url"), feed).text();
    if (!config.program) throw Error("the system does not tell where this program lies");
    // Made before the downloads, because the archive is saved in its work folder, and because a
    // program outside an installation should fail before a large download.
    auto installation = std::make_unique<InstallationSwap>(*config.program);
    const auto signature = downloads.text(address + ".minisig");
    downloads.save(address, installation->archive());
    // `verify` gives the signed trusted comment. It must equal the feed's own text exactly, as in
    // "version:1.2.3", and this must come before `unpack`, which reads the archive's content.
    if (key.verify(installation->archive(), signature) != "version:" + version)
        throw Error(fmt::format("the archive was not signed as version {}", version));
    installation->unpack(cancel);
    return Update{version, std::move(installation)};
}

}  // namespace tavro::desktop
