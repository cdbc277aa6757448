#include "remote_mcp/catalog.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <ranges>

#include "base/json_view.h"
#include "base/text.h"
#include "base/time.h"
#include "net/http.h"
#include "net/url.h"
#include "remote_mcp/probe.h"

namespace tavro {

namespace {

constexpr int kMostPages = 60;
constexpr std::size_t kLongestPage = 4 * 1024 * 1024, kLongestSearch = 100, kServersOnAPage = 30;
constexpr std::chrono::seconds kStaleAfter{10'800};
constexpr std::chrono::minutes kPauseAfterFailure{1};

// The texts of a server.
struct Field {
    const char* name;
    std::size_t longest;  // in characters
};
constexpr Field kFields[] = {{"name", 200},          {"url", 500},       {"title", 120},
                             {"description", 240},   {"publisher", 120}, {"updated_at", 40},
                             {"registry_link", 300}, {"checked_on", 10}, {"sign_in", 40}};
constexpr std::string_view kColumns =
    "name, url, title, description, publisher, updated_at, registry_link, checked_on, sign_in, featured";

struct CatalogMeta {
    std::optional<std::string> etag, copy_date;
    std::optional<std::int64_t> fetched_local;
    std::optional<std::string> last_error;
};

struct CatalogCopy {
    Json servers = Json::array();
    std::optional<std::string> etag, copy_date;
};

// Its text is the word that is stored as `last_error`.
class FetchFailure : public Error {
  public:
    using Error::Error;
};

CatalogMeta read_mcp_catalog_meta(db::Connection& db) {
    for (auto& row :
         db.query("SELECT etag, copy_date, fetched_local, last_error FROM _tavro_mcp_catalog_meta WHERE id=1"))
        return {row.maybe_text(0), row.maybe_text(1), row.maybe_integer(2), row.maybe_text(3)};
    return {};
}

// The text is valid UTF-8, in which U+0080 to U+009F are C2 80 to C2 9F.
std::string clean_catalog_text(std::string_view text, std::size_t longest) {
    std::string clean;
    for (const unsigned char byte : text) {
        if (byte >= 0x80 && byte <= 0x9f && clean.ends_with('\xc2')) {
            clean.pop_back();
        } else if (byte >= 0x20 && byte != 0x7f) {
            clean += static_cast<char>(byte);
        }
    }
    return std::string(first_chars(clean, longest));
}

// Null for one without a name or an https address.
Json catalog_entry_from_json(JsonView server) {
    Json entry = {{"featured", server.flag("featured")}};
    for (const auto& [name, longest] : kFields) entry[name] = clean_catalog_text(server.text(name), longest);
    const bool is_usable = !server.text("name").empty() && entry.at("url").text().starts_with("https://");
    return is_usable ? entry : Json();
}

net::Response fetch_page(net::HttpClient& http, const std::string& service, const std::string& cursor,
                         net::Headers headers, const std::stop_token& cancel) try {
    net::FormFields query = {{"limit", "100"}};
    if (!cursor.empty()) query.emplace_back("cursor", cursor);
    return http.send({.url = fmt::format("{}/catalog/mcp?{}", service, net::form_encode(query)),
                      .headers = std::move(headers),
                      .timeout = std::chrono::seconds(15),
                      .cancel = cancel,
                      .max_bytes = kLongestPage,
                      .on_head = net::is_success});
} catch (const net::ClientError& error) {
    throw FetchFailure(error.kind() == net::Failure::TooLarge ? "too_large" : "unreachable");
}

Json page_json(const net::Response& page) {
    if (!net::is_success(page)) throw FetchFailure("bad_status");
    auto json = parse_json(page.body);
    if (!json) throw FetchFailure("bad_json");
    return std::move(*json);
}

// Absent when the service says that the stored copy is still its own.
std::optional<CatalogCopy> fetch_catalog(net::HttpClient& http, const std::string& service, const CatalogMeta& stored,
                                         const std::stop_token& cancel) {
    net::Headers condition;
    if (stored.etag && stored.copy_date) condition.add("if-none-match", *stored.etag);
    const auto first = fetch_page(http, service, "", std::move(condition), cancel);
    if (first.status == 304) return std::nullopt;

    Json page = page_json(first);
    CatalogCopy copy;
    copy.etag = net::visible_header(first.headers, "etag");
    copy.copy_date = JsonView(page).maybe_text("copy_date");
    for (int pages = 1;; ++pages) {
        for (JsonView server : JsonView(page).list("servers"))
            if (Json entry = catalog_entry_from_json(server); !entry.is_null())
                copy.servers.push_back(std::move(entry));
        const auto cursor = JsonView(page).text("next_cursor");
        if (cursor.empty() || pages == kMostPages) break;
        page = page_json(fetch_page(http, service, cursor, {}, cancel));
    }
    if (!copy.copy_date && copy.servers.empty()) throw FetchFailure("empty");
    return copy;
}

void replace_mcp_catalog(db::Connection& db, const CatalogCopy& copy) {
    db.run("DELETE FROM _tavro_mcp_catalog");
    db.run(fmt::format(R"sql(
INSERT OR REPLACE INTO _tavro_mcp_catalog({}) SELECT value->>'name', value->>'url', value->>'title',
value->>'description', value->>'publisher', value->>'updated_at', value->>'registry_link',
nullif(value->>'checked_on', ''), nullif(value->>'sign_in', ''), value->>'featured' FROM json_each(?))sql",
                       kColumns),
           json_text(copy.servers));
    db.run(
        "INSERT OR REPLACE INTO _tavro_mcp_catalog_meta(id, etag, copy_date, fetched_local, last_error) "
        "VALUES(1,?,?,?,NULL)",
        copy.etag, copy.copy_date, unix_seconds());
}

// False when the service gave no new copy.
bool fetch_and_store(net::HttpClient& http, const std::string& service, Store& store, const CatalogMeta& stored,
                     const std::stop_token& cancel) try {
    const auto copy = fetch_catalog(http, service, stored, cancel);
    with_writer(store, "system", [&](db::Connection& db) {
        if (copy) return replace_mcp_catalog(db, *copy);
        db.run("UPDATE _tavro_mcp_catalog_meta SET fetched_local=?, last_error=NULL WHERE id=1", unix_seconds());
    });
    return true;
} catch (const FetchFailure& failure) {
    // What a stop of this server cuts tells nothing of the service.
    if (cancel.stop_requested()) return false;
    with_writer(store, "system", [&](db::Connection& db) {
        db.run(
            "INSERT INTO _tavro_mcp_catalog_meta(id, last_error) VALUES(1, ?1) ON CONFLICT(id) DO UPDATE SET last_error=?1",
            failure.what());
    });
    return false;
}

bool is_due(const CatalogMeta& meta, std::chrono::seconds period) {
    return !meta.fetched_local || period.count() <= 0 || !is_recent(*meta.fetched_local, period);
}

// The last server of the page before; both texts are empty on the first page.
struct Position {
    std::string name, url;
};

Position position_of(std::string_view cursor) {
    const auto text = unbase64url(cursor).value_or("");
    const auto end = text.find('\0');
    if (end == text.npos || !valid_utf8(text)) return {};
    return {text.substr(0, end), text.substr(end + 1)};
}

std::string cursor_after(JsonView server) { return base64url(server.text("name") + '\0' + server.text("url")); }

// `rest` goes on after the WHERE clause's test for the words; its parameters begin at ?2.
Json matching_servers(db::Connection& db, std::string_view words, bool featured, std::string_view rest,
                      const auto&... parameters) {
    const auto sql = fmt::format(
        "SELECT {} FROM _tavro_mcp_catalog WHERE featured={:d} AND (instr(lower(name), lower(?1)) "
        "OR instr(lower(title), lower(?1)) OR instr(lower(description), lower(?1))) {}",
        kColumns, featured, rest);
    Json servers = Json::array();
    for (auto& row : db.query(sql, words, parameters...)) {
        servers.push_back(row.named_columns());
        servers.back()["featured"] = featured;
    }
    return servers;
}

}  // namespace

bool refresh_mcp_catalog(net::HttpClient& http, const McpCatalogSource& source, Store& store,
                         const std::stop_token& cancel) try {
    const auto stored = read_mcp_catalog_meta(*store_reader(store));
    return !is_due(stored, source.refresh_period) || fetch_and_store(http, source.address, store, stored, cancel);
} catch (const db::Error& error) {
    spdlog::warn("the catalogue of MCP servers is not stored: {}", error.what());
    return false;
}

Json McpDirectory::search(std::string_view words, const std::optional<std::string>& cursor) {
    if (!cursor) refresh();
    return search_mcp_catalog(store_, words, cursor.value_or(""));
}

std::string McpDirectory::kind_of(const std::string& address) {
    return probe_mcp_server({http_, stop_}, notes_, store_, address).kind;
}

void McpDirectory::refresh() {
    const auto stored = read_mcp_catalog_meta(*store_reader(store_));
    if (!is_due(stored, source_.refresh_period)) return;
    std::unique_lock lock(mutex_);
    if (!running_ && std::chrono::steady_clock::now() >= next_try_) running_ = thread_.post([this] { run(); });
    if (!stored.fetched_local) ended_.wait(lock, stop_, [&] { return !running_; });
}

void McpDirectory::run() {
    const bool refreshed = refresh_mcp_catalog(http_, source_, store_, stop_);
    const std::lock_guard lock(mutex_);
    running_ = false;
    next_try_ = refreshed ? Deadline() : deadline_after(kPauseAfterFailure);
    ended_.notify_all();
}

Json search_mcp_catalog(Store& store, std::string_view words, std::string_view cursor) {
    words = first_chars(trim(words), kLongestSearch);
    const auto after = position_of(cursor);
    auto db = store_reader(store);
    const db::Transaction one_moment(*db);

    const bool first_page = after.name.empty() && after.url.empty();
    Json servers = first_page ? matching_servers(*db, words, true, "ORDER BY rowid") : Json::array();
    // One row more than a page tells whether another page follows.
    const Json others = matching_servers(*db, words, false, "AND (name, url) > (?2, ?3) ORDER BY name, url LIMIT ?4",
                                         after.name, after.url, kServersOnAPage + 1);
    std::ranges::copy(others.elements() | std::views::take(kServersOnAPage), std::back_inserter(servers));

    const auto meta = read_mcp_catalog_meta(*db);
    const bool old = meta.fetched_local && !is_recent(*meta.fetched_local, kStaleAfter);
    return {{"servers", servers},
            {"next_cursor", others.size() > kServersOnAPage ? Json(cursor_after(servers.back())) : Json()},
            {"copy_date", meta.copy_date ? Json(*meta.copy_date) : Json()},
            {"stale", meta.last_error.has_value() || old},
            {"last_error", meta.last_error ? Json(*meta.last_error) : Json()}};
}

}  // namespace tavro
