#include "provider/call_rules.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "base/error.h"
#include "base/text.h"
#include "definitions/connector.h"
#include "net/url.h"

namespace tavro {

namespace {

// A POST to a path that ends in one of these is a read.
constexpr std::string_view kReadWords[] = {"search", "query", "list", "filter", "export"};

// The escapes that a provider may decode before it resolves dot segments.
constexpr std::pair<std::string_view, std::string_view> kPathEscapes[] = {{"%2e", "."}, {"%2f", "/"}, {"%5c", "/"}};

std::string_view without_query(std::string_view path) { return path.substr(0, path.find_first_of("?#")); }

void check_protocol(const ConnectorSpec& spec, std::string_view method) {
    if (is_mcp_connector(spec))
        throw Error("this connector talks to an MCP server: use ctx.mcp.call(tool, args); there is no HTTP path");
    if (method == "MCP" || method == "MCPLIST")
        throw Error("this connector is a web API connector: ctx.mcp needs a connector with `mcp_url`");
}

void check_method(std::string_view method, std::string_view path, bool may_write) {
    if (may_write && (method == "POST" || method == "PUT" || method == "PATCH")) return;
    if (method == "GET" || (method == "POST" && is_read_path(path))) return;
    if (method == "POST")
        throw Error(fmt::format(
            "POST {}: connector code can only READ, by GET or by a POST to a path that ends with {}. GraphQL is read by GET "
            "(`?query=...`). Writing is a write handler of the stream (`write`), enabled by a person",
            path, fmt::join(kReadWords, ", ")));
    if (method == "PUT" || method == "PATCH")
        throw Error(fmt::format(
            "{} {}: connector code can only READ; writing at a third party is a write handler of the stream (`write`), "
            "enabled by a person",
            method, path));
    throw Error(fmt::format(
        "method {}: GET, POST, PUT or PATCH only (delete is not part of write-back in this release)", method));
}

// Blanks at the end are not sent, so they do not hide a segment.
bool has_dot_segment(std::string_view path) {
    auto decoded = ascii_lower(without_query(trim(path)));
    for (const auto& [escape, character] : kPathEscapes) decoded = replace_all(decoded, escape, character);
    const auto segments = split(decoded, '/');
    return contains(segments, ".") || contains(segments, "..");
}

// An operation begins the text or follows another one.
bool is_mutation(std::string_view graphql) {
    static const RE2 mutation(R"((?:^|\})(?:[\s,\x{FEFF}]|#[^\r\n]*[\r\n])*mutation\b[^{}]*\{)");
    return RE2::PartialMatch(graphql, mutation);
}

bool holds_mutation(const Json& body) {
    if (body.is_array()) return std::ranges::any_of(body, holds_mutation);
    return is_mutation(JsonView(body).text("query"));
}

}  // namespace

bool is_read_path(std::string_view target) {
    const auto path = net::without_trailing_slashes(without_query(target));
    auto word = ascii_lower(path.substr(path.rfind('/') + 1));
    if (word.starts_with('_')) word.erase(0, 1);
    if (word.ends_with(".json")) word.resize(word.size() - std::string_view(".json").size());
    return std::ranges::count(kReadWords, word) > 0;
}

net::Url allowed_address(const ConnectorSpec& spec, std::string_view method, std::string_view path, bool may_write) {
    check_protocol(spec, method);
    if (!path.starts_with('/') || path.starts_with("//"))
        throw Error(fmt::format(
            "path '{}': connector code only reaches its own host, with a path starting with a single / (relative to "
            "base_url)",
            first_chars(path, 60)));
    check_method(method, path, may_write);
    const auto url = net::Url::parse(spec.base_url.value_or("").append(path));
    if (!url || has_dot_segment(path)) throw Error("invalid path");
    return *url;
}

void refuse_mutation(const net::Url& url, const Json& body) {
    const auto fields = net::form_decode(url.query().value_or(""));
    if (!holds_mutation(body) &&
        std::ranges::none_of(fields, [](const auto& field) { return is_mutation(field.second); }))
        return;
    throw Error(
        "a GraphQL mutation: connector code can only READ; writing at a third party is a write handler of the stream "
        "(`write`), enabled by a person");
}

}  // namespace tavro
