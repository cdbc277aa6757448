/*
 * Looks at a remote MCP server for its way to sign in and keeps the result as one JSON row for
 * each address. A look goes out to the server unless a recent stored one already offers a sign-in.
 * The same row holds the refusal of a tool call, which each new look carries over until a later
 * answer settles it. Errors in reading or saving the row are logged, and the work goes on as if
 * nothing were stored.
 */
#include "remote_mcp/probe.h"

#include <spdlog/spdlog.h>

#include "base/time.h"
#include "remote_mcp/pending_sign_ins.h"

namespace tavro {

namespace {

// One second short of a day.
constexpr std::chrono::seconds kOldestProbe{86'399};

// Both directions of the JSON go through this table, so a new text member needs just one entry.
// The names are keys in stored rows. `failure` is left out, so a stored probe comes back without
// one.
constexpr std::pair<const char*, std::string ProviderMeta::*> kTexts[] = {
    {"kind", &ProviderMeta::kind},
    {"issuer", &ProviderMeta::issuer},
    {"authorization_endpoint", &ProviderMeta::authorization_endpoint},
    {"token_endpoint", &ProviderMeta::token_endpoint},
    {"registration_endpoint", &ProviderMeta::registration_endpoint},
    {"revocation_endpoint", &ProviderMeta::revocation_endpoint},
    {"resource", &ProviderMeta::resource},
    {"named_scopes", &ProviderMeta::named_scopes},
    {"refused_call", &ProviderMeta::refused_call},
    {"refused_tool", &ProviderMeta::refused_tool},
};

Json provider_meta_to_json(const ProviderMeta& meta) {
    Json json;
    for (const auto& [name, text] : kTexts) json[name] = meta.*text;
    json.update({{"scopes", meta.scopes}, {"cimd", meta.cimd}, {"iss_param", meta.iss_param}});
    return json;
}

ProviderMeta provider_meta_from_json(JsonView json) {
    ProviderMeta meta{
        .kind = "", .scopes = json.texts("scopes"), .cimd = json.flag("cimd"), .iss_param = json.flag("iss_param")};
    for (const auto& [name, text] : kTexts) meta.*text = json.text(name);
    return meta;
}

struct StoredProbe {
    std::int64_t at;
    ProviderMeta meta;
};

std::optional<StoredProbe> read_mcp_probe(Store& store, const std::string& address) try {
    auto db = store_reader(store);
    for (auto& row : db->query("SELECT at, result FROM _tavro_mcp_probe WHERE url=?", address)) {
        // A result that does not parse is read as JSON null instead of raising an error.
        const auto json = parse_json(row.view(1)).value_or(nullptr);
        return StoredProbe{row.integer(0), provider_meta_from_json(json)};
    }
    return std::nullopt;
} catch (const Error& error) {
    spdlog::warn("the stored probe of an MCP server is not read: {}", error.what());
    return std::nullopt;
}

void save_mcp_probe(Store& store, const std::string& address, const ProviderMeta& meta) try {
    with_writer(store, "system", [&](db::Connection& db) {
        db.run("INSERT OR REPLACE INTO _tavro_mcp_probe(url, at, result) VALUES(?,?,?)", address, unix_seconds(),
               json_text(provider_meta_to_json(meta)));
    });
} catch (const Error& error) {
    spdlog::warn("the probe of an MCP server is not stored: {}", error.what());
}

}  // namespace

ProviderMeta look_at_mcp_server(const AuthClient& client, ServerNotes& notes, Store& store,
                                const std::string& address) {
    const auto stored = read_mcp_probe(store, address);
    const auto before = stored ? stored->meta : ProviderMeta();
    auto meta = discover_provider(client, address, before.refused_call);
    // The save below replaces the whole row, so the refusal would be lost if it were not copied
    // into the new result.
    meta.refused_call = before.refused_call;
    meta.refused_tool = before.refused_tool;
    // A stop of this server cuts the requests, which makes any other server look as if it published nothing.
    if (client.cancelled()) return {"unreachable"};
    notes.record_server_failure(address, meta.failure);
    // A failed look is not stored, so the last useful result and its refusal stay in place.
    if (meta.kind != "error" && meta.kind != "unreachable") save_mcp_probe(store, address, meta);
    return meta;
}

void note_refused_call(Store& store, const std::string& address, std::string_view tool, const std::string& challenge) {
    const auto before = read_mcp_probe(store, address);
    auto meta = before ? before->meta : ProviderMeta{"none"};
    // An empty refused_call means that nothing was refused, so a refusal without a challenge needs
    // some text to be remembered.
    meta.refused_call = challenge.empty() ? "Bearer" : challenge;
    meta.refused_tool = tool;
    save_mcp_probe(store, address, meta);
}

bool settles_refused_call(Store& store, const std::string& address, std::string_view tool) {
    const auto before = read_mcp_probe(store, address);
    if (!before || before->meta.refused_call.empty()) return true;
    // After a refusal of "a", an answer to "b" or to the list of tools settles nothing. A refusal
    // of the list has an empty tool, and an answer to whatever call settles it.
    if (!before->meta.refused_tool.empty() && before->meta.refused_tool != tool) return false;
    with_writer(store, "system",
                [&](db::Connection& db) { db.run("DELETE FROM _tavro_mcp_probe WHERE url=?", address); });
    return true;
}

ProviderMeta probe_mcp_server(const AuthClient& client, ServerNotes& notes, Store& store, const std::string& address,
                              bool force) {
    const auto before = force ? std::nullopt : read_mcp_probe(store, address);
    if (before && is_recent(before->at, kOldestProbe) && offers_sign_in(before->meta)) return before->meta;
    auto meta = look_at_mcp_server(client, notes, store, address);
    // The client can be forgotten only after the look, which tells the issuer.
    if (force && offers_sign_in(meta)) forget_mcp_client(store, meta.issuer);
    return meta;
}

}  // namespace tavro
