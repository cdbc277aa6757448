#include "package/registry.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/error.h"
#include "base/json_view.h"
#include "base/text.h"
#include "net/client.h"

namespace tavro {

namespace {

constexpr auto kTimeout = std::chrono::seconds(20);
constexpr std::size_t kLargestAnswer = 16 * 1024 * 1024;
constexpr std::size_t kLongestOriginText = 200;
constexpr const char* kUnreadable = "the public registry answered something unreadable: try again later";

struct RegistryAnswer {
    int status;
    Json body;  // empty when the registry sent no JSON
};

RegistryAnswer ask(const ConnectorRegistry& registry, std::string_view path, net::ClientRequest request = {}) {
    request.url = registry.address + std::string(path);
    request.timeout = kTimeout;
    request.max_bytes = kLargestAnswer;
    request.cancel = registry.cancel;
    try {
        const auto answer = registry.http.send(request);
        return {answer.status, parse_json(answer.body).value_or(Json::object())};
    } catch (const net::ClientError& error) {
        throw Error(fmt::format("the public registry is not reachable right now ({}): try again later",
                                first_chars(error.what(), 120)));
    }
}

// These members are stored with the connector, written to the audit and shown to the agent. A deeply nested one would
// leave a stored definition that cannot be read again.
bool has_plain_origin(JsonView package) {
    return std::ranges::all_of(std::array{"site", "author", "version", "sha256"}, [&](const char* name) {
        const auto& value = package.json(name);
        return !value.is_structured() && text_or_empty(value).size() <= kLongestOriginText;
    });
}

}  // namespace

bool is_registry_name(std::string_view name) {
    return !name.empty() && name.size() <= 40 &&
           name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-_") == name.npos;
}

Json ConnectorRegistry::post_draft(const Json& draft) const {
    auto [status, body] =
        ask(*this, "/registry/drafts",
            {.method = "POST", .headers = {{"content-type", "application/json"}}, .body = json_text(draft)});
    if (status >= 300) {
        throw Error("the public registry refused the package: " +
                    JsonView(body).maybe_text("error").value_or("unknown reason"));
    }
    if (JsonView(body).text("approve_url").empty()) throw Error(kUnreadable);
    return std::move(body);
}

Json ConnectorRegistry::fetch_package(const PackageAddress& address) const {
    const auto& [site, author, version] = address;
    if (!is_registry_name(site) || !is_registry_name(author))
        throw Error("site and author: as the store shows them (lowercase letters, digits, - and _)");
    const auto wanted = version ? std::to_string(*version) : "latest";
    auto [status, body] = ask(*this, fmt::format("/registry/connectors/{}/{}/{}", site, author, wanted));
    if (status == 404) {
        throw Error(fmt::format("no published connector {}/{}{}: browse the store or ask the person for the address",
                                site, author, version ? " version " + wanted : ""));
    }
    if (status >= 300 || !JsonView(body).json("spec").is_object() || !has_plain_origin(body)) throw Error(kUnreadable);
    return std::move(body);
}

}  // namespace tavro
