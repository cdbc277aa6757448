/*
 * Serves the desktop window's requests about the account by passing them to the vendor's service.
 * Vault and workspace requests are checked first, then go through forward(), which turns a missing
 * answer or a missing sign-in into a JSON error with a status. The workspace list gets extra work:
 * a good one is kept, a kept one stands in when the service fails, and local workspaces that lie
 * on other machines are marked.
 */
#include "api/handlers.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "net/http.h"

namespace tavro::api {

namespace {

constexpr std::size_t kLongestVaultSlug = 64;
constexpr std::string_view kWorkspacesPath = "/workspaces";

Json error_body(std::string_view text) { return {{"error", text}}; }

net::Response response(const ServiceAnswer& answer) { return net::json_answer(answer.body, answer.status); }

// Sends the request as the signed-in account. The answer is the service's with what `shown` makes of its body, or a
// refusal of our own.
ServiceAnswer forward(VendorAccount& account, ServiceRequest& request, Json (*shown)(const ServiceAnswer&)) try {
    const auto answer = account.send(request);
    if (!answer) return {502, error_body(kServiceUnreachable)};
    // A status outside 200 to 999 is replaced: 101 becomes 502, while 404 passes through.
    return {answer->status >= 200 && answer->status <= 999 ? answer->status : 502, shown(*answer)};
} catch (const NotSignedIn& refusal) {
    return {401, error_body(refusal.what())};
}

Json unchanged(const ServiceAnswer& answer) { return answer.body; }

// Replaces the body for 401 and 404. Other failures keep the service's own error text and get a
// general sentence only when it is empty.
Json with_readable_error(const ServiceAnswer& answer) {
    if (answer.status == 401)
        return error_body("You are not signed in to Tavro (or the sign-in expired): sign out and in again.");
    if (answer.status == 404) return error_body("The Tavro service does not have this protection yet (HTTP 404).");
    if (answer.status >= 400 && JsonView(answer.body).text("error").empty())
        return error_body(fmt::format("the Tavro service answered HTTP {}", answer.status));
    return answer.body;
}

// The service knows which workspaces an account has, and not on which machine each of them lies.
void mark_elsewhere(WorkspaceRegistry& registry, Json& answer) {
    if (!member(answer, "workspaces").is_array()) return;
    for (auto& workspace : answer["workspaces"]) {
        const JsonView row(workspace);
        // Only local workspaces can lie on another machine, so rows of another kind stay unmarked.
        if (row.text("kind") == "local" && !registry.has_local_workspace(row.text("slug")))
            workspace["elsewhere"] = true;
    }
}

// The window works with the last list while the service gives none.
void keep_or_add_list(VendorAccount& account, WorkspaceRegistry& registry, const std::string& token,
                      ServiceAnswer& answer) {
    if (const auto& list = member(answer.body, "workspaces"); answer.status == 200 && list.is_array()) {
        account.keep_workspaces(token, list);
        registry.keep_given_names(list);
    }
    // A 401 or 404 is an answer from the service and must not be hidden behind an old list. The
    // 502 that forward() gives for an unreachable service does get one.
    if (answer.status < 500) return;
    if (auto kept = account.kept_workspaces(); kept.is_array())
        answer.body = {{"error", member(with_readable_error(answer), "error")}, {"workspaces", std::move(kept)}};
}

// The slug becomes part of a request path, so dots, slashes and percent signs must not get
// through.
bool is_vault_slug(std::string_view text) {
    return !text.empty() && text.size() <= kLongestVaultSlug &&
           text.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_-") == text.npos;
}

// The service may decode a path before it resolves it, so an escaped dot or slash counts like a plain one.
bool may_climb(std::string_view path) {
    const auto decoded = net::percent_decode(path);
    // A path that cannot be decoded counts as climbing, since nothing can be said about where it
    // leads.
    if (!decoded) return true;
    // "/workspaces/%2e%2e/vault" decodes to segments that include "..", and a backslash separates
    // segments too.
    const auto segments = split(replace_all(*decoded, "\\", "/"), '/');
    return contains(segments, ".") || contains(segments, "..");
}

// Whatever leaves /workspaces would reach the key shares with the account's token.
bool stays_under_workspaces(std::string_view target) {
    // The parameter is unsigned so that bytes from 0x80 up do not turn negative and count as
    // control characters.
    const auto is_foreign = [](unsigned char c) { return c <= ' ' || c == 0x7f || c == '\\' || c == '#'; };
    if (std::ranges::any_of(target, is_foreign) || target.find("..") != target.npos) return false;
    const auto path = target.substr(0, target.find('?'));
    // Compares the whole first segment: "/workspaces/a" passes and "/workspacesx" does not.
    return path.substr(0, path.find('/', 1)) == kWorkspacesPath && !may_climb(path);
}

}  // namespace

Answer account_status(ServerCall& call) {
    Json status = call.state.link.value().status();
    const auto unsaved = call.state.session_saver.last_failure();
    // A failure in another workspace than the one on show is left out.
    if (unsaved && unsaved->workspace == call.state.registry.shown_workspace())
        status["unsaved_sign_in"] = {{"site", unsaved->host}, {"reason", unsaved->reason}};
    return status;
}

Answer account_login(ServerCall& call) {
    Json answer = {{"started", true}};
    // The address is passed on only when there is one for the window to open.
    if (const auto address = call.state.link.value().start_sign_in(); !address.empty())
        answer["open_in_browser"] = address;
    return answer;
}

Answer account_logout(ServerCall& call) {
    call.state.link.value().log_out();
    return Json{{"ok", true}};
}

Answer account_vault(ServerCall& call) {
    const auto operation = call.body.text("op"), slug = call.body.text("slug"), share = call.body.text("share");
    // Must come before the slug is joined to the path.
    if (!is_vault_slug(slug)) throw Error("bad space name");
    // An operation other than put or delete keeps the default method of ServiceRequest and sends
    // no share.
    ServiceRequest request{.path = "/vault/shares/" + slug};
    if (operation == "put") {
        if (share.empty()) throw Error("put needs a share");
        request.method = "PUT";
        request.json = {{"share", share}};
    } else if (operation == "delete") {
        request.method = "DELETE";
    }
    return response(forward(call.state.link.value().account(), request, with_readable_error));
}

Answer account_workspaces(ServerCall& call) {
    const auto method = call.body.text("method"), path = call.body.text("path");
    if (!stays_under_workspaces(path)) return response({403, error_body("path refused")});
    auto& account = call.state.link.value().account();
    // A method that is no valid HTTP token, an empty one included, falls back to GET.
    ServiceRequest request{
        .method = net::is_token(method) ? method : "GET", .path = path, .json = call.body.json("body")};
    auto answer = forward(account, request, unchanged);
    // Only the plain list is treated this way; a longer path or a query string goes back as the
    // service answered.
    if (request.method == "GET" && path == kWorkspacesPath) {
        keep_or_add_list(account, call.state.registry, request.token, answer);
        // Comes second so that a kept list is marked as well.
        mark_elsewhere(call.state.registry, answer.body);
    }
    return response(answer);
}

}  // namespace tavro::api
