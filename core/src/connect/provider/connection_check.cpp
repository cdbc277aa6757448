#include "provider/connection_check.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json_view.h"
#include "base/text.h"
#include "connections/connections.h"
#include "definitions/whole_sight.h"
#include "provider/mcp_calls.h"
#include "provider/provider_call.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestAccount = 100;

bool is_accepted(const AuthCheckSpec& check, int status) {
    const auto& statuses = check.ok_status;
    return statuses.empty() ? status / 100 == 2 : std::ranges::count(statuses, status) > 0;
}

std::optional<std::string> account_in(const Json& answer, const AuthCheckSpec& check) {
    const Json* value = check.account_path ? json_at_path(answer, *check.account_path) : nullptr;
    if (!value || value->is_null()) return std::nullopt;
    return std::string(first_chars(bare_text(*value), kLongestAccount));
}

SignInCheck accepted(int status, std::optional<std::string> account = {}) {
    return {CheckOutcome::accepted, fmt::format("accepted (HTTP {})", status), std::move(account)};
}

SignInCheck refused(int status) {
    return {status == 401 || status == 403 ? CheckOutcome::refused : CheckOutcome::failed,
            fmt::format("refused by the service (HTTP {})", status)};
}

SignInCheck ask_web_api(ProviderCallContext& context) {
    const auto& check = context.snapshot.spec().auth_check.value();
    const auto answer = provider_call(context, "GET", check.path, *check.query);
    if (!is_accepted(check, answer.status)) return refused(answer.status);
    auto account = account_in(answer.json(), check);
    // Some services refuse with status 200, and say so in the answer.
    if (!account && check.account_path)
        return {CheckOutcome::failed, fmt::format("HTTP {}, but nothing at auth_check.account_path", answer.status)};
    return accepted(answer.status, std::move(account));
}

SignInCheck ask_mcp_server(ProviderCallContext& context) {
    try {
        connector_mcp_list(context);
        return accepted(200);
    } catch (const McpRefusal& refusal) {
        return refused(refusal.status);
    }
}

SignInCheck ask_provider(Providers& providers, Store& store, const ConnectionSnapshot& snapshot,
                         const std::string& person, std::stop_token cancel) {
    const bool is_mcp = is_mcp_connector(snapshot.spec());
    if (!is_mcp && !snapshot.spec().auth_check)
        return {
            std::nullopt,
            "this connector declares no auth_check: add one (a read that needs the least permission of the sign-in)"};
    try {
        const auto context = connection_call_context(providers, store, snapshot, person, cancel);
        return is_mcp ? ask_mcp_server(*context) : ask_web_api(*context);
    } catch (const SignInRefused& refusal) {
        return {CheckOutcome::refused, refusal.what()};
    } catch (const Error& error) {
        // A stop of the server says nothing about the connection.
        if (cancel.stop_requested()) throw;
        return {CheckOutcome::failed, fmt::format("could not check: {}", error.what())};
    }
}

}  // namespace

SignInCheck check_sign_in(Providers& providers, Store& store, const ConnectionSnapshot& snapshot,
                          const std::string& person, std::stop_token cancel) {
    if (!snapshot.exists) throw Error(no_connection_text(snapshot.connector.name, snapshot.connection));
    auto check = ask_provider(providers, store, snapshot, person, std::move(cancel));
    if (check.outcome) record_connection_check(store, snapshot, *check.outcome, check.detail);
    return check;
}

Json connection_check(Providers& providers, const Caller& caller, std::string_view connector,
                      std::string_view connection, std::stop_token cancel) {
    require_right(caller.person, "read");
    const auto snapshot = read_connection(caller.store, connector, connection);
    const bool sees_account = sees_connector_whole(caller.sight(), snapshot.connector);
    const auto check = check_sign_in(providers, caller.store, snapshot, caller.person.email, std::move(cancel));
    return {{"connector", snapshot.connector.name},
            {"connection", snapshot.connection},
            {"checked", check.outcome.has_value()},
            {"ok", check.outcome ? Json(check.is_accepted()) : Json()},
            {"detail", check.detail},
            {"account", sees_account ? or_null(check.account) : Json()},
            {"refused", check.is_refused()}};
}

Json connection_save(Providers& providers, const Caller& caller, std::string_view connector, const ConnectionForm& form,
                     std::stop_token cancel) {
    Json answer = save_connection(providers.connectors.tokens, caller, connector, form);
    const auto saved = JsonView(answer).text("connection");
    answer["check"] =
        form.values.empty() ? Json() : connection_check(providers, caller, connector, saved, std::move(cancel));
    return answer;
}

}  // namespace tavro
