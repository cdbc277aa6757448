/*
 * Takes a connector from a filed draft to a public, numbered package, all within service.registry.
 * file_draft checks and stores it, show_draft presents it to a person, and publish_draft moves it
 * to the version list that published_package serves. The author's part of the address comes from
 * the service's account, in the same way on the page and at publication.
 */
#include "stand_in/handlers.h"

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/json_view.h"
#include "base/text.h"
#include "base/time.h"
#include "definitions/package_summary.h"
#include "link/result_page.h"
#include "package/registry.h"

// The state file holds `drafts` by their id, and under `packages` the list of versions of each "<site>/<author>".
namespace tavro::stand_in {

namespace {

constexpr int kDraftHours = 24;

// This is a format template: the doubled braces of the style come out single, and the single ones
// are filled by name. The form names no action, so its button posts to the page's own address.
constexpr std::string_view kDraftPage = R"(<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width,initial-scale=1">
<title>Publish a connector</title>
<style>
body {{ max-width: 760px; margin: 32px auto; padding: 0 16px; font: 15px/1.5 system-ui, sans-serif; }}
pre {{ padding: 12px; border: 1px solid; font-size: 12px; white-space: pre-wrap; overflow-wrap: anywhere; }}
</style>
</head>
<body>
<h1>Publish {address}</h1>
<p>{warning}</p>
<p>All of this becomes public, the code included:</p>
<pre>{package}</pre>
<form method="post"><button>Publish</button></form>
</body>
</html>
)";

// "Ana.Lee@example.com" gives "ana-lee".
std::string handle_of(std::string_view account) {
    auto handle = ascii_lower(account.substr(0, account.find('@')).substr(0, 40));
    // Each character is tested as a name by itself, so the length stays the same and whatever is
    // not allowed becomes a hyphen.
    for (auto& c : handle)
        if (!is_registry_name({&c, 1})) c = '-';
    // An account such as "@example.com" has nothing before the sign and becomes "owner".
    return handle.empty() ? "owner" : handle;
}

// A draft that doesn't exist counts as expiring at 0, so one test covers both unknown and expired
// ones.
bool has_expired(JsonView draft) { return draft.count("expires_at", 0) <= unix_seconds(); }

Json open_draft(JsonView registry, std::string_view id) {
    const auto draft = registry["drafts"][id];
    if (has_expired(draft)) throw Refusal(404, "this draft is unknown, has expired or was published already");
    return draft.json();
}

std::string package_key(std::string_view site, std::string_view author) { return fmt::format("{}/{}", site, author); }

}  // namespace

net::Response file_draft(Call& call) {
    const auto body = call.json();
    const ConnectorSpec spec("", member(body, "spec"));
    if (!spec.json->is_object()) throw Refusal(400, "spec must be an object");
    if (const auto gaps = list_publish_gaps(spec); !gaps.empty()) throw Refusal(400, "it lacks " + join(gaps, ", "));
    // The site is derived from the spec, not taken from a field of the request, and it becomes the
    // first half of the package's address.
    const auto site = text_or_empty(member(package_summary(spec), "site"));
    if (!is_registry_name(site)) throw Refusal(400, "base_url gives no name for the site");

    const auto id = random_hex(16);
    call.service.registry.change([&](Json& registry) {
        registry["drafts"][id] = {
            {"site", site},
            {"expires_at", unix_seconds() + kDraftHours * 3600},
            {"package", {{"spec", *spec.json}, {"inspired_by", JsonView(body).list("inspired_by")}}}};
    });
    return json_answer({{"site", site},
                        {"draft", id},
                        {"approve_url", fmt::format("{}/registry/drafts/{}", call.own_address(), id)},
                        {"expires_in_hours", kDraftHours}});
}

net::Response show_draft(Call& call) {
    const auto registry = call.service.registry.read();
    const auto draft = open_draft(registry, call.path[0]);
    const auto address = package_key(JsonView(draft).text("site"), handle_of(call.service.account));
    // The package and address hold text from whoever filed the draft, so both are escaped before
    // they enter the page.
    return {.headers = {{"content-type", "text/html; charset=utf-8"}},
            .body = fmt::format(kDraftPage, fmt::arg("address", html_escape(address)), fmt::arg("warning", kWarning),
                                fmt::arg("package", html_escape(json_text(draft.at("package"), 2))))};
}

net::Response publish_draft(Call& call) {
    const auto author = handle_of(call.service.account);
    std::string message;
    // Checking the draft, removing it and numbering the package happen in one change, so the
    // version is counted on the very list it joins. Pressing the button again finds no draft and
    // gets the 404 of open_draft.
    call.service.registry.change([&](Json& registry) {
        // open_draft returns a value of its own, which stays usable after the draft is erased from
        // the registry.
        const auto draft = open_draft(registry, call.path[0]);
        registry["drafts"].erase(call.path[0]);
        const auto site = JsonView(draft).text("site");
        auto& versions = registry["packages"][package_key(site, author)];
        // The spec and inspired_by come from the draft, and update adds the rest. The hash covers
        // the spec's JSON text alone. With two versions listed, this one gets number 3.
        auto package = draft.at("package");
        package.update(Json{{"site", site},
                            {"author", author},
                            {"version", versions.size() + 1},
                            {"sha256", hex(sha256(json_text(package.at("spec"))))}});
        versions.push_back(std::move(package));
        // Read after the push, so the size is now the number just given.
        message = fmt::format("Anybody can now install {}, version {}.", package_key(site, author), versions.size());
    });
    return oauth_result_response({.ok = true, .title = "Published", .message = message});
}

net::Response published_package(Call& call) {
    const auto registry = call.service.registry.read();
    const auto& versions = JsonView(registry)["packages"].list(package_key(call.path[0], call.path[1]));
    // With three versions "latest" gives 3. Text that is no number gives 0, as does "latest" on an
    // empty list, and the range check below turns both into a 404.
    const auto version = call.path[2] == "latest" ? std::ssize(versions) : parse_integer(call.path[2]).value_or(0);
    if (version < 1 || version > std::ssize(versions)) throw Refusal(404, "no such package");
    // Versions count from 1 and the list from 0, so version 3 stands at index 2.
    return json_answer(versions[static_cast<std::size_t>(version - 1)]);
}

}  // namespace tavro::stand_in
