#include "definitions/validation.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error.h"
#include "base/json_view.h"
#include "base/text.h"
#include "definitions/addresses.h"
#include "definitions/auth_rules.h"
#include "definitions/connector.h"
#include "definitions/headers.h"
#include "definitions/member_checks.h"
#include "definitions/package_checks.h"
#include "definitions/stream_rules.h"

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
    if (Json source = check_source(check.json("source"), "auth_check.source", local); !source.is_null())
        stored["source"] = std::move(source);
    if (Json access = check_access(check.json("access"), "auth_check.access", local); !access.is_null())
        stored["access"] = std::move(access);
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

class ConnectorChecks {
  public:
    ConnectorChecks(Store& store, JsonView spec, const DefinitionRules& rules, const std::stop_token& cancel)
        : store_(store), spec_(spec), rules_(rules), addresses_(rules.addresses), cancel_(cancel) {}

    Json stored() {
        Json stored;
        check_members<ConnectorChecks>(kConnectorMembers, *this, kChecks, spec_, stored);
        return stored;
    }

  private:
    template <const char* name, std::size_t most_characters>
    Json text(const Json& value) {
        return or_null(check_plain_text(value, name, most_characters));
    }
    template <const char* name>
    Json page(const Json& value) {
        return or_null(check_https_url(value, name, addresses_));
    }

    Json name(const Json& value) { return value.is_string() ? value : Json(); }
    Json base_url(const Json& value) {
        if (spec_.has("base_url") == spec_.has("mcp_url"))
            throw Error("spec: an object with `base_url` (a web API) or `mcp_url` (an MCP server), never both");
        if (value.is_null()) return value;
        const auto given = text_or_empty(value);
        auto base = trim(given);
        if (base.find('?') != base.npos) refuse_address("base_url");
        while (base.ends_with('/')) base = trim(base.substr(0, base.size() - 1));
        return check_address(base, "base_url", addresses_, cancel_);
    }
    Json mcp_url(const Json& value) {
        return value.is_null() ? Json() : Json(check_address(text_or_empty(value), "mcp_url", addresses_, cancel_));
    }
    Json kind(const Json&) { return spec_.has("mcp_url") ? Json("mcp") : Json(); }
    Json secrets(const Json& value) { return check_secrets(value); }
    Json streams(const Json&) { return check_streams(*store_reader(store_), spec_, rules_); }
    Json auth(const Json&) { return check_auth(spec_, addresses_, cancel_); }
    Json auth_check(const Json& value) { return value.is_null() ? Json() : check_auth_check(value, addresses_); }
    Json client_headers(const Json& value) { return value.is_null() ? Json() : check_client_headers(value); }
    Json rate_limit(const Json& value) { return value.is_null() ? Json() : check_rate_limit(value); }
    Json semver(const Json& value) { return check_semver(value); }
    Json service(const Json& value) { return check_service(value, addresses_); }
    Json categories(const Json& value) { return check_categories(value); }
    Json languages(const Json& value) { return check_languages(value); }
    Json personal_data(const Json& value) { return check_personal_data(value); }
    Json origin(const Json& value) { return check_origin(value); }

    static const MemberCheck<ConnectorChecks> kChecks[22];

    Store& store_;
    const JsonView spec_;
    const DefinitionRules& rules_;
    const AddressRule& addresses_;
    const std::stop_token& cancel_;
};

constexpr char kDocsUrl[] = "docs_url", kTitle[] = "title", kDescription[] = "description", kChanges[] = "changes",
               kIcon[] = "icon", kTermsUrl[] = "terms_url";

const MemberCheck<ConnectorChecks> ConnectorChecks::kChecks[] = {
    {"name", &ConnectorChecks::name},
    {"base_url", &ConnectorChecks::base_url},
    {"mcp_url", &ConnectorChecks::mcp_url},
    {"kind", &ConnectorChecks::kind},
    {kDocsUrl, &ConnectorChecks::page<kDocsUrl>},
    {"secrets", &ConnectorChecks::secrets},
    {"streams", &ConnectorChecks::streams},
    {"auth", &ConnectorChecks::auth},
    {"auth_check", &ConnectorChecks::auth_check},
    {"client_headers", &ConnectorChecks::client_headers},
    {"rate_limit", &ConnectorChecks::rate_limit},
    {kTitle, &ConnectorChecks::text<kTitle, 80>},
    {kDescription, &ConnectorChecks::text<kDescription, 400>},
    {kChanges, &ConnectorChecks::text<kChanges, 240>},
    {"semver", &ConnectorChecks::semver},
    {"service", &ConnectorChecks::service},
    {kIcon, &ConnectorChecks::page<kIcon>},
    {kTermsUrl, &ConnectorChecks::page<kTermsUrl>},
    {"categories", &ConnectorChecks::categories},
    {"languages", &ConnectorChecks::languages},
    {"personal_data", &ConnectorChecks::personal_data},
    {"origin", &ConnectorChecks::origin},
};

}  // namespace

ConnectorSpec validate_connector_spec(Store& store, std::string_view connector, const Json& given,
                                      const DefinitionRules& rules, const std::stop_token& cancel) {
    return {connector, ConnectorChecks(store, given, rules, cancel).stored()};
}

void refuse_mcp_oauth(const ConnectorSpec& spec) {
    if (sign_in_kind(spec) != SignInKind::mcp_oauth) return;
    throw Error(
        fmt::format("auth.kind mcp_oauth is made when a person signs in to the server, {}: an agent cannot create it",
                    kServerSignInPlace));
}

}  // namespace tavro
