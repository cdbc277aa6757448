/*
 * Turns a connector definition into one JSON summary and lists what it still lacks to be
 * published. package_summary first flattens the streams, their writes and the sign-in check into a
 * list of actions, then collects scopes and plans from that list and not from the specification.
 * Hosts and the site name come from the addresses. Gaps are returned as texts, not thrown.
 */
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

// Keeps the order in which the texts first appear. An absent text adds nothing, so callers pass on
// the result of a lookup without testing it.
void add_once(Texts& texts, const std::optional<std::string>& text) {
    if (text && !contains(texts, *text)) texts.push_back(*text);
}

// Part is a stream, its write or the sign-in check. The caller makes the head, and this adds the
// two members that all three share.
template <typename Part>
Json action(Json head, const Part& part) {
    head["access"] = *part.access;
    head["source"] = *part.source;
    return head;
}

// A stream `orders` with a write gives two actions on the same table: `orders` of kind read and
// `orders.write` of kind write. The sign-in check comes last and has no table.
Json actions_of(const ConnectorSpec& spec) {
    Json actions = Json::array();
    for (const auto& stream : spec.streams) {
        const auto& [name, table] = std::tie(stream.name, stream.target_table);
        actions.push_back(
            action({{"name", name}, {"kind", "read"}, {"table", table}, {"description", *stream.description}}, stream));
        if (stream.write)
            actions.push_back(action({{"name", name + ".write"}, {"kind", "write"}, {"table", table}}, *stream.write));
    }
    if (spec.auth_check) actions.push_back(action({{"name", "auth_check"}, {"kind", "check"}}, *spec.auth_check));
    return actions;
}

Texts hosts_of(const ConnectorSpec& spec) {
    Texts hosts;
    // A missing base_url or mcp_url takes part as an empty text. An address in which host_of finds
    // no host is skipped, and two addresses on one host give one entry.
    for (const auto& address : {spec.base_url.value_or(""), spec.mcp_url.value_or(""), spec.auth.login_url,
                                spec.auth.token_url, spec.auth.authorize_url})
        add_once(hosts, host_of(address));
    return hosts;
}

// The label of the host that names its owner: "shop" of api.shop.com and of api.shop.co.uk.
std::string site_name(const ConnectorSpec& spec) {
    auto host = host_of(spec.base_url.value_or("")).value_or("");
    while (host.ends_with('.')) host.pop_back();
    // The first label of the registrable part is the owner's. Without a dot, find gives npos and
    // substr keeps the whole text.
    const auto site = registrable_part(host);
    return replace_symbols(site.substr(0, site.find('.')), "_");
}

// A package field with its name, and whether the definition has it.
using PackageField = std::pair<const char*, bool>;

}  // namespace

Texts list_publish_gaps(const ConnectorSpec& spec) {
    Texts gaps;
    const auto need = [&](std::string_view prefix, std::initializer_list<PackageField> fields) {
        for (const auto& [name, is_given] : fields)
            if (!is_given) gaps.push_back(fmt::format("{}{}", prefix, name));
    };
    const auto need_origin_of = [&](std::string_view prefix, const auto& part) {
        need(prefix, {{"access", bool(part.access)}, {"source", bool(part.source)}});
    };
    need("", {{"title", spec.title.has_value()},
              {"description", spec.description.has_value()},
              {"semver", spec.semver.has_value()},
              {"service", bool(spec.service)},
              {"personal_data", spec.personal_data.has_value()}});
    if (is_mcp_connector(spec))
        gaps.push_back("an MCP server connector is not published: publish the server's own address instead");
    // A check that is given must be complete even if there is no sign-in; a missing one is a gap
    // only where there is a sign-in to prove.
    if (spec.auth_check) {
        need_origin_of("auth_check.", *spec.auth_check);
    } else if (sign_in_kind(spec) != SignInKind::none) {
        gaps.push_back("auth_check (a read-only call that proves the sign-in)");
    }
    for (const auto& stream : spec.streams) {
        // Gives texts such as `stream orders.source` and `stream orders.write.access`. The
        // description is asked of the stream alone, not of its write.
        const auto prefix = fmt::format("stream {}.", stream.name);
        need_origin_of(prefix, stream);
        need(prefix, {{"description", bool(stream.description)}});
        if (stream.write) need_origin_of(prefix + "write.", *stream.write);
    }
    return gaps;
}

Json package_summary(const ConnectorSpec& spec) {
    const auto actions = actions_of(spec);
    Texts scopes, plans;
    for (JsonView action : actions) {
        for (const auto& scope : action["access"].texts("scopes")) add_once(scopes, scope);
        // An access that names no plan gives no text here, which add_once skips.
        add_once(plans, action["access"]["plan"].maybe_text("name"));
    }
    const auto* web_kind = uses_session(spec) ? "site" : "api";
    return {{"kind", is_mcp_connector(spec) ? "mcp" : web_kind},
            {"actions", actions},
            {"hosts", hosts_of(spec)},
            {"scopes", scopes},
            {"plans", plans},
            {"tavro_release", kVersion},
            {"missing_for_publish", list_publish_gaps(spec)},
            {"site", site_name(spec)}};
}

}  // namespace tavro
