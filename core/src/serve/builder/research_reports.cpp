/*
 * Takes in what the agent found out about an API: where its documentation is, how to authenticate
 * and which entities it has. The three take functions go the same way: they check the raw report,
 * throw an Error that names the faulty field, and write to the session once nothing can be refused
 * any more. Documentation leads to the authentication methods or, when an existing connector is
 * modified, straight to the entities; methods and entities lead to a choice.
 */
#include "builder/turns.h"

#include <fmt/format.h>

#include "base/error.h"
#include "base/text.h"
#include "connections/connections.h"
#include "definitions/addresses.h"
#include "definitions/connector.h"
#include "favicon/icon_formats.h"
#include "guide/guide.h"
#include "net/url.h"

namespace tavro {

namespace {

// Too many methods or entities, or too long an entity name, refuse the report, while scopes past
// the limit are dropped. The refusal texts spell out 8, 60 and 30 themselves, so a change here
// needs the same change there.
constexpr std::size_t kMostMethods = 8, kMostScopes = 12, kMostEntities = 60, kLongestEntityName = 30;

// Why the screen must not offer this address as a link; absent for a good one.
std::optional<std::string_view> address_fault(std::string_view text) {
    const auto url = net::Url::parse(text);
    if (!url) return "not a valid address";
    if (url->scheme() != "https") return "must be https";
    // A port makes the authority longer than the host: with `host:8443` the two differ and the
    // address is refused.
    if (!valid_dns_name(url->host()) || url->authority() != url->host())
        return "the host must be a DNS name (no IP address, no port)";
    return std::nullopt;
}

std::string trimmed(JsonView object, std::string_view name) { return std::string(trim(object.text(name))); }

bool has_up_to(std::string_view text, std::size_t most) { return !text.empty() && char_count(text) <= most; }

std::string auth_kind_list() {
    std::vector<std::string> kinds;
    for (const auto& row : kAuthKinds) kinds.emplace_back(row.kind);
    return join(kinds, ", ");
}

// Gives a fresh object for the state, so unknown fields of the report are left behind. Label and
// summary are refused when too long, while scopes and notes are cut. The index is the entry's
// place in the report and serves the refusals alone.
Json checked_method(JsonView method, std::size_t index) {
    const auto refusal = [&](std::string_view rest) {
        return Error(fmt::format("result.methods[{}].{}", index, rest));
    };
    const auto kind = method.text("kind"), address = method.text("how_to_get_url");
    const auto label = trimmed(method, "label"), summary = trimmed(method, "how_to_get_summary");
    if (!find_auth_kind(kind)) throw refusal(fmt::format("kind '{}': one of {}", kind, auth_kind_list()));
    if (!has_up_to(label, 80)) throw refusal("label: the editor's own name for it (80 characters at most)");
    if (const auto fault = address_fault(address))
        throw refusal(
            fmt::format("how_to_get_url: the documentation page that explains how to create it ({})", *fault));
    if (!has_up_to(summary, 400))
        throw refusal("how_to_get_summary: one or two plain sentences, 400 characters at most");

    Json scopes = Json::array();
    for (const auto& scope : method.texts("scopes")) {
        if (scopes.size() < kMostScopes) scopes.push_back(first_chars(scope, 60));
    }
    const auto notes = method.maybe_text("notes");
    return {{"kind", kind},
            {"label", label},
            {"how_to_get_url", address},
            {"how_to_get_summary", summary},
            {"scopes", std::move(scopes)},
            {"notes", notes ? Json(first_chars(*notes, 240)) : Json()}};
}

// A name that breaks the rules refuses the whole report, since the stream and its table are named
// after it; a bad docs_url merely becomes null.
Json checked_entity(JsonView entity, std::size_t index) {
    const auto name = ascii_words(entity.text("name"));
    if (!is_connector_name(name) || name.size() > kLongestEntityName) {
        throw Error(
            fmt::format("result.entities[{}].name: the object exactly as the API names it (lowercase letters, digits "
                        "and _, starting with a letter, 30 characters at most)",
                        index));
    }
    const auto address = entity.text("docs_url");
    return {{"name", name},
            {"label", first_chars(entity.maybe_text("label").value_or(name), 60)},
            {"description", first_chars(entity.text("description"), 240)},
            {"docs_url", address_fault(address) ? Json() : Json(address)}};
}

// Good for comparing names, not for showing one, as it takes off every s at the end: `contacts`
// becomes `contact`, but `address` becomes `addre`. A name made of nothing but s gives an empty
// text, because npos + 1 wraps to 0.
std::string_view singular(std::string_view name) { return name.substr(0, name.find_last_not_of('s') + 1); }

bool is_wanted(const BuilderSession& session, std::string_view entity) {
    // A wanted `Contacts` matches the entity `contact`, since both sides come down to `contact`.
    // The entity needs no lower() here, as checked_entity has already held it to the rules for
    // connector names.
    return std::ranges::any_of(session.view().texts("wanted"),
                               [&](const std::string& wanted) { return singular(lower(wanted)) == singular(entity); });
}

}  // namespace

void take_docs(BuilderSession& session, JsonView result, const AddressRule& addresses) {
    const auto docs_url = trimmed(result, "docs_url"), api_base_url = trimmed(result, "api_base_url");
    if (const auto fault = address_fault(docs_url)) {
        throw Error(fmt::format(
            "result.docs_url: the address of the LATEST official documentation of the API (https): {}", *fault));
    }
    if (!api_base_url.empty())
        check_written_address(api_base_url, "result.api_base_url: where the API answers, or leave it out", addresses);
    const std::string version(first_chars(result.text("version"), 60));
    // From here on nothing refuses, so a bad report has left the session untouched.
    session.docs_url = docs_url;
    if (!api_base_url.empty()) session.state["api_base_url"] = api_base_url;
    session.state["docs_version"] = version;
    session.log(version.empty() ? "Documentation found" : fmt::format("Documentation found ({})", version));
    session.state["phase"] = session.modifies() ? "entities" : "auth_methods";
}

void take_auth_methods(BuilderSession& session, JsonView result) {
    const auto& reported = result.list("methods");
    if (reported.empty() || reported.size() > kMostMethods) {
        throw Error(
            "result.methods: 1 to 8 entries, each {kind, label, how_to_get_url, how_to_get_summary, scopes?, notes?}");
    }
    Json methods = Json::array();
    // methods.size() is read before the entry is added, so it is the entry's index in the report,
    // 0 for the first.
    for (JsonView method : reported) methods.push_back(checked_method(method, methods.size()));
    session.state["auth_methods"] = std::move(methods);
    session.state["phase"] = "auth_choice";
    session.log(fmt::format("Found {} way(s) to authenticate", reported.size()));
}

void take_entities(BuilderSession& session, JsonView result) {
    const auto& reported = result.list("entities");
    if (reported.empty() || reported.size() > kMostEntities)
        throw Error("result.entities: 1 to 60 entries, each {name, label, description, docs_url?}");
    Json entities = Json::array(), preselected = Json::array();
    for (JsonView entity : reported) {
        entities.push_back(checked_entity(entity, entities.size()));
        const auto name = JsonView(entities.back()).text("name");
        // The name comes from the checked copy, so the preselection has the same spelling as the
        // stored entities.
        if (is_wanted(session, name)) preselected.push_back(name);
    }
    session.state["entities"] = std::move(entities);
    session.state["preselected"] = std::move(preselected);
    session.state["phase"] = "entity_choice";
    session.log(fmt::format("Found {} thing(s) that can be brought in", reported.size()));
}

}  // namespace tavro
