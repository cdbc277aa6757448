#include "definitions/package_summary.h"

#include <fmt/format.h>

#include "base/json_view.h"
#include "base/text.h"
#include "base/version.h"
#include "definitions/addresses.h"
#include "definitions/connector.h"
#include "hub/sites.h"

namespace tavro {

namespace {

using Texts = std::vector<std::string>;

void add_once(Texts& texts, const std::optional<std::string>& text) {
    if (text && !contains(texts, *text)) texts.push_back(*text);
}

Json action(Json head, JsonView part) {
    for (const auto* key : {"access", "source"}) head[key] = part.json(key);
    return head;
}

Json actions_of(JsonView spec) {
    Json actions = Json::array();
    for (JsonView stream : spec.list("streams")) {
        const auto name = stream.text("name");
        const auto& table = stream.json("target_table");
        actions.push_back(action(
            {{"name", name}, {"kind", "read"}, {"table", table}, {"description", stream.json("description")}}, stream));
        if (stream.has("write"))
            actions.push_back(
                action({{"name", name + ".write"}, {"kind", "write"}, {"table", table}}, stream["write"]));
    }
    if (spec.has("auth_check"))
        actions.push_back(action({{"name", "auth_check"}, {"kind", "check"}}, spec["auth_check"]));
    return actions;
}

Texts hosts_of(JsonView spec) {
    Texts hosts;
    for (const auto* key : {"base_url", "mcp_url"}) add_once(hosts, host_of(spec.json(key)));
    for (const auto* key : {"login_url", "token_url", "authorize_url"})
        add_once(hosts, host_of(spec["auth"].json(key)));
    return hosts;
}

// The label of the host that names its owner: "shop" of api.shop.com and of api.shop.co.uk.
std::string site_name(JsonView spec) {
    auto host = host_of(spec.json("base_url")).value_or("");
    while (host.ends_with('.')) host.pop_back();
    const auto site = registrable_part(host);
    return replace_symbols(site.substr(0, site.find('.')), "_");
}

}  // namespace

Texts list_publish_gaps(const Json& specification) {
    const JsonView spec = specification;
    Texts gaps;
    const auto need = [&](JsonView part, std::string_view prefix, std::initializer_list<std::string_view> keys) {
        for (const auto key : keys)
            if (!part.has(key)) gaps.push_back(fmt::format("{}{}", prefix, key));
    };
    need(spec, "", {"title", "description", "semver", "service", "personal_data"});
    if (is_mcp_connector(spec))
        gaps.push_back("an MCP server connector is not published: publish the server's own address instead");
    if (spec.has("auth_check")) {
        need(spec["auth_check"], "auth_check.", {"access", "source"});
    } else if (sign_in_kind(spec) != SignInKind::none) {
        gaps.push_back("auth_check (a read-only call that proves the sign-in)");
    }
    for (JsonView stream : spec.list("streams")) {
        const auto prefix = fmt::format("stream {}.", stream.text("name"));
        need(stream, prefix, {"access", "source", "description"});
        if (stream.has("write")) need(stream["write"], prefix + "write.", {"access", "source"});
    }
    return gaps;
}

Json package_summary(const Json& specification) {
    const JsonView spec = specification;
    const auto actions = actions_of(spec);
    Texts scopes, plans;
    for (JsonView action : actions) {
        for (const auto& scope : action["access"].texts("scopes")) add_once(scopes, scope);
        add_once(plans, action["access"]["plan"].maybe_text("name"));
    }
    const auto* web_kind = sign_in_kind(spec) == SignInKind::session ? "site" : "api";
    return {{"kind", is_mcp_connector(spec) ? "mcp" : web_kind},
            {"actions", actions},
            {"hosts", hosts_of(spec)},
            {"scopes", scopes},
            {"plans", plans},
            {"tavro_release", kVersion},
            {"missing_for_publish", list_publish_gaps(specification)},
            {"site", site_name(spec)}};
}

}  // namespace tavro
