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

struct Outcome {
    std::optional<CheckOutcome> verdict;  // absent when there is nothing to check with
    std::string detail;
    Json account = nullptr;
};

bool is_accepted(const AuthCheckSpec& check, int status) {
    const auto& statuses = check.ok_status;
    return statuses.empty() ? status / 100 == 2 : std::ranges::count(statuses, status) > 0;
}

Json account_in(const Json& answer, const AuthCheckSpec& check) {
    const Json* value = check.account_path ? json_at_path(answer, *check.account_path) : nullptr;
    if (!value || value->is_null()) return nullptr;
    return first_chars(bare_text(*value), kLongestAccount);
}

Outcome accepted(int status, Json account = nullptr) {
    return {CheckOutcome::accepted, fmt::format("accepted (HTTP {})", status), std::move(account)};
}

Outcome refused(int status) {
    return {status == 401 || status == 403 ? CheckOutcome::refused : CheckOutcome::failed,
            fmt::format("refused by the service (HTTP {})", status)};
}

Outcome ask_web_api(ProviderCallContext& context) {
    const auto& check = context.snapshot.spec().auth_check.value();
    const auto answer = provider_call(context, "GET", check.path, *check.query);
    if (!is_accepted(check, answer.status)) return refused(answer.status);
    auto account = account_in(answer.json(), check);
    // Some services refuse with status 200, and say so in the answer.
    if (account.is_null() && check.account_path)
        return {CheckOutcome::failed, fmt::format("HTTP {}, but nothing at auth_check.account_path", answer.status)};
    return accepted(answer.status, std::move(account));
}

Outcome ask_mcp_server(ProviderCallContext& context) {
    try {
        connector_mcp_list(context);
        return accepted(200);
    } catch (const McpRefusal& refusal) {
        return refused(refusal.status());
    }
}

Outcome check_outcome(Providers& providers, Store& store, const ConnectionSnapshot& snapshot, const std::string& person,
                      std::stop_token cancel) {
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

Outcome recorded_check(Providers& providers, Store& store, const ConnectionSnapshot& snapshot,
                       const std::string& person, std::stop_token cancel) {
    if (!snapshot.exists) throw Error(no_connection_text(snapshot.connector.name, snapshot.connection));
    auto outcome = check_outcome(providers, store, snapshot, person, std::move(cancel));
    if (outcome.verdict) record_connection_check(store, snapshot, *outcome.verdict, outcome.detail);
    return outcome;
}

}  // namespace

bool connection_is_refused(Providers& providers, Store& store, const ConnectionSnapshot& snapshot,
                           const std::string& person, std::stop_token cancel) {
    return recorded_check(providers, store, snapshot, person, std::move(cancel)).verdict == CheckOutcome::refused;
}

Json check_sign_in(Providers& providers, Store& store, const ConnectionSnapshot& snapshot, const std::string& person,
                   std::stop_token cancel) {
    const auto outcome = recorded_check(providers, store, snapshot, person, std::move(cancel));
    return {{"connector", snapshot.connector.name},
            {"connection", snapshot.connection},
            {"checked", outcome.verdict.has_value()},
            {"ok", outcome.verdict ? Json(*outcome.verdict == CheckOutcome::accepted) : Json()},
            {"detail", outcome.detail},
            {"account", outcome.account},
            {"refused", outcome.verdict == CheckOutcome::refused}};
}

Json connection_check(Providers& providers, const Caller& caller, std::string_view connector,
                      std::string_view connection, std::stop_token cancel) {
    require_right(caller.person, "read");
    const auto snapshot = read_connection(caller.store, connector, connection);
    const bool sees_account = sees_connector_whole(caller.sight(), snapshot.connector);
    Json answer = check_sign_in(providers, caller.store, snapshot, caller.person.email, std::move(cancel));
    if (!sees_account) answer["account"] = nullptr;
    return answer;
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
