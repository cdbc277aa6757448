#include "package/packages.h"

#include <fmt/format.h>

#include "base/error.h"
#include "base/json_view.h"
#include "base/text.h"
#include "connectors/definition_changes.h"
#include "definitions/package_summary.h"
#include "definitions/validation.h"
#include "definitions/whole_sight.h"
#include "package/secret_scan.h"

namespace tavro {

namespace {

// What the registry works out or assigns by itself.
constexpr const char* kRegistrysOwnKeys[] = {"version", "kind",    "actions",     "hosts", "tavro_release",
                                             "author",  "license", "inspired_by", "origin"};

// The named members in this order, null for each that is absent.
Json members_of(JsonView object, std::initializer_list<const char*> names) {
    Json picked = Json::object();
    for (const auto* name : names) picked[name] = object.json(name);
    return picked;
}

void require_publishable(const ConnectorSpec& spec) {
    if (const auto gaps = list_publish_gaps(spec); !gaps.empty()) {
        throw Error(
            fmt::format("the connector cannot be published yet, it lacks: {}. Add them with connector_define (see "
                        "workspace_guide topic 'publish')",
                        join(gaps, ", ")));
    }
    if (const auto paths = find_secret_fields(*spec.json); !paths.empty()) {
        throw Error("refused: these fields look like a secret, a cookie or a token, which must never be published: " +
                    join(paths, ", "));
    }
}

Json draft_of(const Connector& connector) {
    Json spec = *connector.spec.json;
    for (const auto* key : kRegistrysOwnKeys) spec.erase(key);
    spec["name"] = connector.name;
    Json inspired_by = Json::array();
    if (const auto& origin = connector.spec.origin)
        inspired_by.push_back(members_of(*origin, {"site", "author", "version"}));
    return {{"spec", std::move(spec)}, {"inspired_by", std::move(inspired_by)}};
}

}  // namespace

Json connector_publish_request(const ConnectorRegistry& registry, const Caller& caller, std::string_view name) {
    require_right(caller.person, "schema");
    const auto connector = load_connector(caller.store, name);
    require_connector_whole(definition_sight(caller), connector);
    require_publishable(connector.spec);

    const auto filed = registry.post_draft(draft_of(connector));
    record_audit(caller.store, caller.person.email, "connector_publish_request", "ok",
                 fmt::format("{} v{}", connector.name, connector.version));
    Json answer = {{"connector", connector.name}, {"version", connector.version}};
    answer.update(members_of(filed, {"site", "draft", "approve_url", "expires_in_hours"}));
    answer["next"] =
        "Give approve_url to the person. Only they publish: they sign in with Google on that page, see exactly what "
        "becomes public (the code included), choose their public handle and accept the publisher terms. You cannot "
        "publish.";
    return answer;
}

Json connector_install(const ConnectorRegistry& registry, LiveConnectors& live, const Caller& caller,
                       const PackageAddress& address, std::string_view name) {
    require_right(caller.person, "schema");
    auto package = registry.fetch_package(address);
    const auto origin = members_of(package, {"site", "author", "version", "sha256"});
    package["spec"]["origin"] = origin;
    const ConnectorSpec spec("", without_unknown_members(package["spec"]));
    refuse_mcp_oauth(spec);

    const auto connector = name.empty() ? spec.name.value_or(address.site) : std::string(name);
    auto answer = connector_define(live, caller, connector, *spec.json, spec.description.value_or(""), registry.cancel);
    record_audit(
        caller.store, caller.person.email, "connector_install", "ok",
        fmt::format("{}/{} v{} -> {}", address.site, address.author, json_text(origin.at("version")), connector));
    answer["installed_from"] = origin;
    answer["note"] =
        "Installed as an ordinary connector of this workspace: it needs its sign-in (a person shares the session or "
        "sets the secrets), a dry run (`connector_run(dry_run=true)`), then a person enables any schedule.";
    return answer;
}

}  // namespace tavro
