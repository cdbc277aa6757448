#include "provider/provider_call.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "base/version.h"
#include "connections/connections.h"
#include "provider/access_tokens.h"
#include "provider/call_rules.h"
#include "provider/mcp_calls.h"
#include "provider/secret_trial.h"
#include "provider/session_lanes.h"
#include "remote_mcp/state.h"
#include "remote_mcp/tokens.h"
#include "sign_in/sessions.h"

namespace tavro {

namespace {

void require_usable(TokenCache& tokens, Store& store, const ConnectionSnapshot& snapshot) {
    const auto& name = snapshot.connector.name;
    if (!snapshot.exists) throw CredentialsRefused(no_connection_text(name, snapshot.connection));
    if (const auto missing = missing_secrets(snapshot.spec(), snapshot.secrets); !missing.empty())
        throw CredentialsRefused(
            fmt::format("missing secrets for connector '{}': {}: an administrator sets them in the console", name,
                        join(missing, ", ")));
    if (!needs_authorization(snapshot.spec()) ||
        is_connected(tokens, connection_key(store, snapshot), snapshot.spec(), snapshot.secrets))
        return;
    if (sign_in_kind(snapshot.spec()) == SignInKind::mcp_oauth) {
        // A sign-in without a refresh token ends with its access token, and nothing else would tell the person.
        if (has_mcp_sign_in(snapshot)) mcp_state_set(store, snapshot, McpEvent::needs_sign_in);
        throw CredentialsRefused(
            fmt::format("'{}' is not connected: the person connects it again {}. Tables already brought in stay.", name,
                        kServerSignInPlace));
    }
    refuse_signed_out(snapshot);
}

net::Headers request_headers(const ProviderCallContext& context, const std::string& token) {
    const auto& snapshot = context.snapshot;
    net::Headers headers = {{"Accept", "application/json, */*;q=0.5"}, {"User-Agent", kUserAgent}};
    if (context.write) context.write->set_headers(headers);
    for (const auto& [name, value] : auth_header_for(snapshot, token)) headers.add(name, value);
    for (const auto& [name, value] : snapshot.spec().client_headers->items()) {
        const bool replaceable = ascii_iequals(name, "accept") || ascii_iequals(name, "user-agent");
        if (value.is_string() && (replaceable || !headers.find(name))) headers.set(name, value);
    }
    return headers;
}

// The key replaces a pair of its name, because a script that follows a masked next-page link sends "***" there.
net::Url with_query_key(const net::Url& url, const ConnectionSnapshot& snapshot) {
    if (sign_in_kind(snapshot.spec()) != SignInKind::query) return url;
    const auto name = snapshot.auth().param;
    auto pairs = split(url.query().value_or(""), '&');
    std::erase_if(
        pairs, [&](const std::string& pair) { return pair.empty() || net::form_decode(pair).front().first == name; });
    pairs.push_back(net::form_encode({{name, snapshot.auth_secret(&AuthSpec::secret)}}));
    return net::Url::parse(url.origin() + url.path() + "?" + join(pairs, "&")).value();
}

void require_approval(const ProviderCallContext& context, std::string_view method, const net::Url& url,
                      std::string_view body) {
    if (context.write && context.write->require_approval && !only_reads(method, url, request_part("body", body)))
        context.write->require_approval();
}

// Absent when no answer came and another try is left.
std::optional<ProviderResponse> send_once(ProviderCallContext& context, const CallTries& tries, std::string_view method,
                                          const net::Url& url, net::Headers headers, std::string_view body) {
    auto& pacing = context.providers.pacing;
    SecretTrial trial(context);
    try {
        auto response = provider_request(context, method, url, std::move(headers), body);
        if (response.status == 202)
            context.ask_later(url.text(), std::chrono::seconds(response.announced.retry_after_s.value_or(0)));
        pacing.net_record_answer(context.net_key, response.status, response.announced);
        trial.judge(response.status);
        return response;
    } catch (const TemporaryFailure&) {
        pacing.net_record_answer(context.net_key, std::nullopt, {});
        if (!tries.may_retry()) throw;
        return std::nullopt;
    }
}

ProviderAnswer send_until_final(ProviderCallContext& context, std::string_view method, const net::Url& url,
                                std::string_view body) {
    CallTries tries(context);
    std::optional<std::string> refused_token;
    for (bool token_renewed = false;;) {
        // Last comes the slot, since it is good for one moment only.
        if (!context.await_turn(url.text())) throw Error("cancelled");
        await_turn_at_provider(context);
        const auto token = access_token(context, std::exchange(refused_token, std::nullopt));
        require_approval(context, method, url, body);
        auto response = send_once(context, tries, method, url, request_headers(context, token.value_or("")), body);
        if (!response) {
            tries.back_off(std::nullopt);
        } else if (response->status == 401 && token && !std::exchange(token_renewed, true)) {
            refused_token = token;
        } else if (tries.may_retry(response->status, response->announced)) {
            tries.back_off(response->announced.retry_after_s);
        } else {
            return {std::move(*response), tries.retries()};
        }
    }
}

void check_written_body(ProviderCallContext& context, const Json& body) {
    if (body.is_string())
        throw Error(
            "the body is a text, which would be sent in quotes: give an object or a list, which is sent as JSON. A write "
            "handler cannot send forms, XML or plain text");
    context.refuse_masked(body);
}

net::Url checked_address(ProviderCallContext& context, const ProviderRequest& request) {
    auto url = allowed_address(context.snapshot.spec(), request, context.write.has_value());
    refuse_browser_write(context);
    if (context.may_change(request.method)) check_written_body(context, request.body);
    return url;
}

ProviderAnswer dry_call(ProviderCallContext& context, std::string_view method, std::string_view path, const Json& query,
                        std::string_view body) {
    const auto& write = *context.write;
    const auto header =
        write.idempotency_header ? Json::array({*write.idempotency_header, write.idempotency_key}) : Json();
    context.record_dry_request({{"method", method},
                                {"path", path},
                                {"query", query},
                                {"body", request_part("body", body)},
                                {"idempotency_header", header}});
    ProviderAnswer answer;
    answer.status = 200;
    answer.canned = *write.dry_answer;
    return answer;
}

}  // namespace

bool ProviderAnswer::says_json() const { return tavro::says_json(content_type, text); }

Json ProviderAnswer::json() const {
    if (canned) return *canned;
    return says_json() ? parse_json(text).value_or(nullptr) : nullptr;
}

std::optional<std::string> known_refusal(Providers& providers, Store& store, const ConnectionSnapshot& snapshot) try {
    require_usable(providers.connectors.tokens, store, snapshot);
    require_unrefused_sign_in(store, snapshot);
    return std::nullopt;
} catch (const SignInOver&) {
    return std::nullopt;
} catch (const CredentialsRefused& refusal) {
    return refusal.what();
}

std::shared_ptr<ProviderCallContext> connection_call_context(Providers& providers, Store& store,
                                                             ConnectionSnapshot snapshot, std::string person,
                                                             std::stop_token cancel,
                                                             std::optional<WriteContext> write) {
    require_usable(providers.connectors.tokens, store, snapshot);
    // Decided once, so that all calls of a run read the same account.
    if (uses_session(snapshot.spec())) {
        const auto owner = session_owner(providers.connectors.hub, store, snapshot.secrets, person);
        if (!owner.empty()) {
            if (const auto refusal = session_refusal({store, stored_person(store, owner)}, snapshot.connector))
                throw CredentialsRefused(*refusal);
            snapshot.secrets[kOwnerEntry] = owner;
        }
    }
    auto context = std::make_shared<ProviderCallContext>(providers, store, std::move(snapshot), std::move(person),
                                                         std::move(cancel), std::move(write));
    if (sign_in_kind(context->snapshot.spec()) == SignInKind::mcp_oauth) mcp_access_token(*context);
    if (!context->is_dry()) {
        require_unrefused_sign_in(store, context->snapshot);
        access_token(*context);
    }
    return context;
}

ProviderAnswer provider_call(ProviderCallContext& context, std::string_view method, std::string_view path,
                             const Json& query, std::string_view body) {
    const auto& snapshot = context.snapshot;
    const auto url = checked_address(context, {method, path, query, request_part("body", body)});
    if (context.is_dry()) return dry_call(context, method, path, query, body);
    if (uses_session(snapshot.spec())) {
        require_approval(context, method, url, body);
        return {session_lane_call(context, method, url, body)};
    }
    return send_until_final(context, method, with_query_key(url, snapshot), body);
}

}  // namespace tavro
