#include "definitions/validation.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error.h"
#include "base/json_view.h"
#include "base/text.h"
#include "definitions/addresses.h"
#include "definitions/connector.h"
#include "definitions/headers.h"
#include "definitions/package_checks.h"

namespace tavro {

namespace {

bool is_text_or_absent(const Json& value) { return value.is_null() || value.is_string(); }

Json check_secrets(const Json& given) {
    constexpr auto rule = "secrets: up to 20 {name, label, help}, each with a name of its own (a-z, 0-9, _)";
    if (!given.is_null() && (!given.is_array() || given.size() > 20)) throw Error(rule);
    Json stored = Json::array();
    std::vector<std::string> names;
    for (JsonView secret : given) {
        const auto name = secret.text("name");
        if (!is_connector_name(name) || contains(names, name) || !is_text_or_absent(secret.json("label")) ||
            !is_text_or_absent(secret.json("help")))
            throw Error(rule);
        names.push_back(name);
        stored.push_back(
            {{"name", name}, {"label", secret.maybe_text("label").value_or(name)}, {"help", secret.text("help")}});
    }
    return stored;
}

bool is_status_list(const Json& value) {
    const auto is_status = [](const Json& item) { return item.is_number_integer() && item >= 100 && item <= 599; };
    return value.is_array() && !value.empty() && std::ranges::all_of(value, is_status);
}

Json check_auth_check(JsonView check, net::LocalAddresses local) {
    const auto path = check.text("path");
    if (!path.starts_with('/') || path.starts_with("//") || (check.has("query") && !check.json("query").is_object()) ||
        !is_text_or_absent(check.json("account_path")))
        throw Error("auth_check: {path: '/…', query?, ok_status?, account_path?}");
    if (check.has("ok_status") && !is_status_list(check.json("ok_status")))
        throw Error("auth_check.ok_status: a list of HTTP statuses (default: any 2xx)");
    Json stored;
    for (const auto* key : {"path", "query", "ok_status", "account_path"})
        if (check.has(key)) stored[key] = check.json(key);
    keep_origin_fields(stored, check, "auth_check", local);
    return stored;
}

Json check_client_headers(const Json& headers) {
    if (are_client_headers(headers)) return headers;
    throw Error(
        "client_headers: at most 16 {header: text} that the site itself sends (User-Agent, Accept-Language, Origin, "
        "Referer, Accept...), never a credential, cookie, CSRF value, Host or Content-Type");
}

Json check_rate_limit(JsonView limit) {
    const auto per_minute = limit.count("per_minute", 0);
    if (per_minute < 1 || per_minute > 6000) throw Error("rate_limit.per_minute: a whole number from 1 to 6000");
    return {{"per_minute", per_minute}};
}

Json check_base_url(JsonView spec, const AddressRule& addresses, const std::stop_token& cancel) {
    if (spec.has("base_url") == spec.has("mcp_url"))
        throw Error("spec: an object with `base_url` (a web API) or `mcp_url` (an MCP server), never both");
    if (!spec.has("base_url")) return nullptr;
    const auto given = spec.text("base_url");
    auto base = trim(given);
    if (base.find('?') != base.npos) refuse_address("base_url");
    while (base.ends_with('/')) base = trim(base.substr(0, base.size() - 1));
    return check_address(base, "base_url", addresses, cancel);
}

}  // namespace

// Each member in its stored form. (Validation.GivesAStoredFormAgainAndDropsWhatItDoesNotKnow)
ConnectorSpec validate_connector_spec(Store& store, std::string_view connector, const Json& given,
                                      const DefinitionRules& rules, const std::stop_token& cancel) {
    const JsonView spec = given;
    const auto& addresses = rules.addresses;
    Json stored;
    const auto keep = [&](const char* name, Json value) { keep_member(stored, name, std::move(value)); };
    keep("name", or_null(spec.maybe_text("name")));
    keep("base_url", check_base_url(spec, addresses, cancel));
    if (spec.has("mcp_url")) {
        keep("mcp_url", check_address(spec.text("mcp_url"), "mcp_url", addresses, cancel));
        keep("kind", "mcp");
    }
    keep_page(stored, spec, "docs_url", addresses);
    keep("secrets", check_secrets(spec.json("secrets")));
    keep("streams", check_streams(*store_reader(store), spec, rules));
    keep("auth", check_auth(spec, addresses, cancel));
    if (spec.has("auth_check")) keep("auth_check", check_auth_check(spec["auth_check"], addresses));
    if (spec.has("client_headers")) keep("client_headers", check_client_headers(spec.json("client_headers")));
    if (spec.has("rate_limit")) keep("rate_limit", check_rate_limit(spec["rate_limit"]));
    keep_connector_fields(stored, spec, addresses);
    return {connector, std::move(stored)};
}

void refuse_mcp_oauth(const ConnectorSpec& spec) {
    if (sign_in_kind(spec) != SignInKind::mcp_oauth) return;
    throw Error(
        fmt::format("auth.kind mcp_oauth is made when a person signs in to the server, {}: an agent cannot create it",
                    kServerSignInPlace));
}

}  // namespace tavro
