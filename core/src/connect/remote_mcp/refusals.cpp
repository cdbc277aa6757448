/*
 * Reads what another server says when it refuses or redirects a request: a header parameter, a
 * corrected address, a reason for a person, or a kind of refusal. The functions keep no state, and
 * input they cannot use gives an empty or default result.
 */
#include "remote_mcp/refusals.h"

#include <fmt/format.h>

#include "base/json_view.h"
#include "base/text.h"
#include "net/url.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestReason = 200;

}  // namespace

std::optional<std::string> challenge_parameter(const net::Response& answer, std::string_view name) {
    const auto header = net::visible_header(answer.headers, "www-authenticate").value_or("");
    const auto wanted = fmt::format("{}=", name);
    auto start = header.find(wanted);
    // A match counts only at the start or after a blank or comma, so a search for `scope` passes
    // over `error_scope=`.
    while (start != header.npos && start > 0 && header[start - 1] != ' ' && header[start - 1] != ',')
        start = header.find(wanted, start + 1);
    if (start == header.npos) return std::nullopt;
    const auto value = header.substr(start + wanted.size());
    if (!value.starts_with('"')) return std::string(value.substr(0, value.find_first_of(" ,")));
    // The inner find gives the length without quotes: 10 for "read write". With no closing quote
    // the rest of the header is taken.
    return std::string(value.substr(1, value.substr(1).find('"')));
}

std::string address_beside(const net::Response& redirect, std::string_view address, std::string_view lead) {
    const auto from = net::Url::parse(address);
    const auto to = from ? from->resolve(net::visible_header(redirect.headers, "location").value_or("")) : std::nullopt;
    const auto path = [](const net::Url& url) { return net::without_trailing_slashes(url.path()); };
    // From /mcp a redirect to /mcp/ passes, while another origin, query or path, an added user
    // name or an unchanged path gives nothing.
    if (!to || to->user_info() || to->origin() != from->origin() || to->query() != from->query() ||
        path(*to) != path(*from) || to->path() == from->path())
        return "";
    return fmt::format("{}{}{}", lead, to->origin(), to->target());
}

std::string reason_in(std::string_view body) {
    const Json answer = parse_json(clean_utf8(body)).value_or(nullptr);
    const JsonView members = answer;
    // Sentences come before codes: with both `error_description` and an `error` of
    // "invalid_grant", the description is given.
    for (const auto& reason : {members.text("error_description"), members["error"].text("message"),
                               members.text("message"), members.text("error")})
        if (!is_blank(reason)) return fold_space(reason);
    return "";
}

std::string bracketed_reason(std::string_view reason) {
    return reason.empty() ? "" : fmt::format(" ({})", abridged(reason, kLongestReason));
}

GrantRefusal grant_refusal(std::string_view code) {
    // Some servers write more than the code.
    const auto names = [&](std::string_view known) { return code.find(known) != code.npos; };
    // This test must come first, because "unauthorized_client" also contains the "unauthorized"
    // that is looked for below.
    if (names("invalid_client") || names("unauthorized_client") || names("invalid_target"))
        return GrantRefusal::unknown_client;
    return names("invalid_grant") || names("unauthorized") ? GrantRefusal::sign_in_over : GrantRefusal::passing;
}

}  // namespace tavro
