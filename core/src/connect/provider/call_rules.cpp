#include "provider/call_rules.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "base/error.h"
#include "base/json_view.h"
#include "base/text.h"
#include "definitions/connector.h"
#include "provider/requests.h"

namespace tavro {

namespace {

// A POST to a path that ends in one of these is a read.
constexpr std::string_view kReadWords[] = {"search", "query", "list", "filter", "export"};

// Of a GraphQL request. Another one may be the id of a document that the service has stored, which may be a mutation.
constexpr std::string_view kGraphqlMembers[] = {"query", "variables", "operationName"};

// The escapes that a provider may decode before it resolves dot segments.
constexpr std::pair<std::string_view, std::string_view> kPathEscapes[] = {{"%2e", "."}, {"%2f", "/"}, {"%5c", "/"}};

// What a request does at a service, as far as it can be seen.
enum class Effect { reads, mutates, unknown_document, unknown };

std::string_view without_query(std::string_view path) { return path.substr(0, path.find_first_of("?#")); }

std::string last_word(std::string_view target) {
    const auto path = net::without_trailing_slashes(target);
    auto word = ascii_lower(path.substr(path.rfind('/') + 1));
    if (word.starts_with('_')) word.erase(0, 1);
    if (word.ends_with(".json")) word.resize(word.size() - std::string_view(".json").size());
    return word;
}

bool is_name_character(char c) { return is_alnum(c) || c == '_'; }

// Where the string that begins here is over. One that lacks its end makes the text no document.
std::size_t end_of_string(std::string_view text, std::size_t at) {
    constexpr std::string_view kBlock = R"(""")";
    const bool is_block = text.substr(at).starts_with(kBlock);
    const auto quote = is_block ? kBlock : kBlock.substr(0, 1);
    for (at += quote.size(); at < text.size(); ++at) {
        const auto rest = text.substr(at);
        if (rest.starts_with(quote)) return at + quote.size();
        if (rest.front() == '\\' && (!is_block || rest.substr(1).starts_with(quote))) at += quote.size();
    }
    return text.size();
}

// The keyword with which each definition of a GraphQL document begins, such as "query", "mutation" or "fragment". An
// operation without one is a query. A text that is no document has none.
std::vector<std::string> graphql_definitions(std::string_view document) {
    std::vector<std::string> definitions;
    std::string keyword;
    int depth = 0;
    for (std::size_t at = 0; at < document.size();) {
        const auto start = at++;
        const char first = document[start];
        if (first == '"') {
            at = end_of_string(document, start);
        } else if (first == '#') {
            at = std::min(document.find_first_of("\r\n", start), document.size());
        } else if (first == '{' || first == '(' || first == '[') {
            // The braces of a definition are its only ones outside of other brackets.
            if (depth++ == 0 && first == '{')
                definitions.push_back(keyword.empty() ? "query" : std::exchange(keyword, ""));
        } else if (first == '}' || first == ')' || first == ']') {
            depth = std::max(depth - 1, 0);
        } else if (is_name_character(first)) {
            while (at < document.size() && is_name_character(document[at])) ++at;
            if (depth == 0 && keyword.empty()) keyword = document.substr(start, at - start);
        }
    }
    return definitions;
}

bool is_mutation(const Json& document) {
    return document.is_string() && contains(graphql_definitions(document.text()), "mutation");
}

// Some services read the names of members in any case.
bool holds_mutation(const Json& body) {
    if (body.is_array()) return std::ranges::any_of(body, [](const Json& request) { return holds_mutation(request); });
    return is_mutation(body) || std::ranges::any_of(body.items(), [](const JsonMember& member) {
               return ascii_iequals(member.key(), "query") && is_mutation(member.value());
           });
}

bool is_graphql_member(std::string_view name) { return std::ranges::count(kGraphqlMembers, name) > 0; }

bool is_graphql_query(const Json& request) {
    const auto is_known = [](const JsonMember& member) { return is_graphql_member(member.key()); };
    const auto definitions = graphql_definitions(JsonView(request).text("query"));
    return std::ranges::all_of(request.items(), is_known) && contains(definitions, "query") &&
           std::ranges::all_of(definitions, [](const auto& kind) { return kind == "query" || kind == "fragment"; });
}

bool holds_queries_alone(const Json& body) {
    return body.is_array() ? !body.empty() && std::ranges::all_of(body, is_graphql_query) : is_graphql_query(body);
}

Effect effect_of(std::string_view method, const net::Url& url, const Json& body) {
    const auto fields = net::form_decode(url.query().value_or(""));
    if (holds_mutation(body) ||
        std::ranges::any_of(fields, [](const auto& field) { return is_mutation(field.second); }))
        return Effect::mutates;
    if (method == "GET") return Effect::reads;
    if (method != "POST") return Effect::unknown;
    const auto word = last_word(url.path());
    if (word.ends_with("graphql")) {
        // Some services take the id of a stored document from the address, whatever the body says.
        const bool is_plain = std::ranges::all_of(fields, is_graphql_member,
                                                  [](const auto& field) { return std::string_view(field.first); });
        return is_plain && holds_queries_alone(body) ? Effect::reads : Effect::unknown_document;
    }
    return std::ranges::count(kReadWords, word) > 0 ? Effect::reads : Effect::unknown;
}

void check_protocol(const ConnectorSpec& spec, std::string_view method) {
    if (is_mcp_connector(spec))
        throw Error("this connector talks to an MCP server: use ctx.mcp.call(tool, args); there is no HTTP path");
    if (method == "MCP" || method == "MCPLIST")
        throw Error("this connector is a web API connector: ctx.mcp needs a connector with `mcp_url`");
}

void check_method(std::string_view method) {
    if (method == "GET" || method == "POST" || method == "PUT" || method == "PATCH") return;
    throw Error(fmt::format(
        "method {}: GET, POST, PUT or PATCH only (delete is not part of write-back in this release)", method));
}

std::string reading_rule(Effect effect, std::string_view method) {
    if (effect == Effect::unknown_document)
        return ", and here by {query, variables, operationName} with the text of GraphQL queries: a document that the "
               "service has stored under an id may be a mutation";
    if (effect == Effect::mutates || method != "POST") return "";
    return fmt::format(
        ", by GET, by a POST to a path that ends with {}, or by GraphQL queries to one that ends with graphql. JSON-RPC "
        "cannot be read, because it takes reads and changes alike",
        fmt::join(kReadWords, ", "));
}

void require_reading(const ProviderRequest& request, const net::Url& url) {
    const auto effect = effect_of(request.method, url, request.body);
    if (effect == Effect::reads) return;
    throw Error(fmt::format(
        "{}: connector code can only READ{}; writing at a third party is a write handler of the stream (`write`), "
        "enabled by a person",
        effect == Effect::mutates ? "a GraphQL mutation" : fmt::format("{} {}", request.method, request.path),
        reading_rule(effect, request.method)));
}

// Blanks at the end are not sent, so they do not hide a segment.
bool has_dot_segment(std::string_view path) {
    auto decoded = ascii_lower(without_query(trim(path)));
    for (const auto& [escape, character] : kPathEscapes) decoded = replace_all(decoded, escape, character);
    const auto segments = split(decoded, '/');
    return contains(segments, ".") || contains(segments, "..");
}

}  // namespace

bool only_reads(std::string_view method, const net::Url& url, const Json& body) {
    return effect_of(method, url, body) == Effect::reads;
}

net::Url allowed_address(const ConnectorSpec& spec, const ProviderRequest& request, bool may_write) {
    const auto path = request.path;
    check_protocol(spec, request.method);
    if (!path.starts_with('/') || path.starts_with("//"))
        throw Error(fmt::format(
            "path '{}': connector code only reaches its own host, with a path starting with a single / (relative to "
            "base_url)",
            first_chars(path, 60)));
    check_method(request.method);
    const auto address = net::Url::parse(spec.base_url.value_or("").append(path));
    if (!address || has_dot_segment(path)) throw Error("invalid path");
    const auto url = address->with_query_fields(form_fields(request.query));
    if (!may_write) require_reading(request, url);
    return url;
}

}  // namespace tavro
