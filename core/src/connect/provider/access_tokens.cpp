#include "provider/access_tokens.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto.h"
#include "base/text.h"
#include "base/time.h"
#include "connectors/connection_changes.h"
#include "link/token_answer.h"
#include "provider/requests.h"
#include "provider/sign_in_refusals.h"

namespace tavro {

namespace {

constexpr std::chrono::seconds kMargin{60};  // of `TokenAnswer::usable_until`
constexpr std::int64_t kLongestLifetime = 365 * 24 * 3600;

// With these, and with 3xx, it is not where the definition looks for it, or not now.
constexpr int kMissingStatuses[] = {404, 405, 410};

// An answer that neither gives a token nor speaks of the credentials. The next call may fare better. This one does not
// send them again, because a few sites refuse a password with a redirect or a page.
class NoJudgement : public TemporaryFailure {
  public:
    using TemporaryFailure::TemporaryFailure;
};

using TokenRequest = std::function<AccessToken(ProviderCallContext&, std::stop_token)>;

SignIn sign_in_by(ProviderCallContext& context, TokenRequest request) {
    return {.key = context.net_key,
            .basis = sign_in_basis(context.snapshot),
            .request = [context = context.shared_from_this(), request = std::move(request)](std::stop_token cut) {
                require_current(*store_reader(context->store), context->snapshot);
                auto token = request(*context, std::move(cut));
                require_current(*store_reader(context->store), context->snapshot);
                return token;
            }};
}

// Tries as often as a reading call does. For a write handler, the outbox repeats the whole send.
AccessToken request_until_final(const TokenRequest& request, ProviderCallContext& context, const std::stop_token& cut) {
    const auto& settings = context.providers.settings;
    const int attempts = context.write ? 1 : settings.attempts;
    for (int retries = 0;; ++retries) {
        try {
            return request(context, cut);
        } catch (const NoJudgement&) {
            throw;
        } catch (const TemporaryFailure&) {
            const auto delay = net_backoff_ms(settings.first_delay, retries, std::nullopt);
            if (retries + 1 >= attempts || !sleep_for(cut, delay)) throw;
        }
    }
}

// The token cache makes one request at a time for a connection, which keeps two from sending refused credentials at
// once.
TokenRequest asked_until_refused(TokenRequest request) {
    return [request = std::move(request)](ProviderCallContext& context, std::stop_token cut) {
        require_unrefused_sign_in(context);
        try {
            return request_until_final(request, context, cut);
        } catch (const TokenNotFound& failure) {
            throw SignInRefused(keep_refusal(context, failure.what(), MendedBy::definition));
        } catch (const SignInRefused& refusal) {
            throw SignInRefused(keep_refusal(context, refusal.what(), MendedBy::person));
        }
    };
}

std::string cached_or_new(ProviderCallContext& context, TokenRequest request, std::optional<std::string_view> refused) {
    auto& tokens = context.providers.connectors.tokens;
    auto token = tokens.token(sign_in_by(context, asked_until_refused(std::move(request))), refused, context.cancel);
    context.also_mask(token);
    return std::move(token.value);
}

// Puts the login and the password into the texts of a value, at any depth.
void fill_in_credentials(Json& value, const ConnectionSnapshot& snapshot) {
    if (value.is_string()) {
        const auto text = replace_all(value.get_ref<std::string&>(), "{login}", snapshot.auth_secret("user_secret"));
        value = replace_all(text, "{password}", snapshot.auth_secret("password_secret"));
    } else if (value.is_structured()) {
        for (auto& item : value) fill_in_credentials(item, snapshot);
    }
}

net::Headers login_header_values(const ConnectionSnapshot& snapshot) {
    Json filled = snapshot.auth().object("login_headers");
    fill_in_credentials(filled, snapshot);
    net::Headers headers;
    for (auto& [name, value] : form_fields(filled)) headers.add(std::move(name), std::move(value));
    return headers;
}

// Throws any other answer as what it speaks of: this moment, the endpoint's address or the credentials. `endpoint` is
// "login" or "token".
Json accepted_answer(const SignInAnswer& answer, std::string_view endpoint, std::string_view refusal) {
    if (answer.accepted()) {
        if (auto json = parse_json(answer.text)) return std::move(*json);
        throw NoJudgement(fmt::format("the {} response is not JSON", endpoint));
    }
    const auto text = fmt::format("HTTP {} from the {} endpoint", answer.status, endpoint);
    if (speaks_of_this_moment(answer.status)) throw TemporaryFailure(text);
    if (answer.status / 100 == 3 || std::ranges::count(kMissingStatuses, answer.status) > 0)
        throw NoJudgement(fmt::format("{}, which says nothing of the credentials: if it stays so, correct auth.{}_url",
                                      text, endpoint));
    throw SignInRefused(text + std::string(refusal));
}

// How long a signed token says that it is good for; absent for any other token. Where it tells when it was made, that
// clock counts, and not ours.
std::optional<std::chrono::seconds> jwt_lifetime(std::string_view token) {
    const auto parts = split(token, '.');
    if (parts.size() != 3) return std::nullopt;
    const auto claims = parse_json(unbase64url(parts[1]).value_or("")).value_or(nullptr);
    const auto end = JsonView(claims).maybe_number("exp");
    if (!end) return std::nullopt;
    const auto start = JsonView(claims).maybe_number("iat").value_or(static_cast<double>(unix_seconds()));
    // A new token has not ended: the two clocks differ, and nobody knows by how much.
    const auto lifetime = std::min(static_cast<std::int64_t>(*end - start), kLongestLifetime);
    return lifetime > 0 ? std::optional(std::chrono::seconds(lifetime)) : std::nullopt;
}

AccessToken log_in(ProviderCallContext& context, std::stop_token cut) {
    const auto auth = context.snapshot.auth();
    Json body = auth.object("body");
    fill_in_credentials(body, context.snapshot);
    const auto answer = login_request(context, auth.text("login_url"), login_header_values(context.snapshot),
                                      auth.flag("form"), body, std::move(cut));
    const bool refused = answer.status == 400 || answer.status == 401 || answer.status == 403;
    const auto json = accepted_answer(answer, "login", refused ? ": the credentials were refused" : "");
    const Json* token = json_at_path(json, auth.text("token_path"));
    if (!token || !token->is_string() || *token == "")
        throw TokenNotFound("token not found at auth.token_path in the login response");
    auto tokens = read_token_answer(json);
    const auto lifetime = jwt_lifetime(token->get<std::string>());
    if (lifetime) tokens.lifetime = *lifetime;
    return {.value = token->get<std::string>(),
            .usable_until = tokens.usable_until(kMargin),
            .end_known = lifetime || json.contains("expires_in")};
}

net::FormFields with_client(net::FormFields fields, const ConnectionSnapshot& snapshot) {
    fields.emplace_back("client_id", snapshot.auth_secret("client_id_secret"));
    fields.emplace_back("client_secret", snapshot.auth_secret("client_secret_secret"));
    return fields;
}

// A token that the answer lacks is empty. `offered` names what the endpoint refuses with another status than 2xx.
AccessToken tokens_in(const SignInAnswer& answer, std::string_view offered) {
    const auto json = accepted_answer(answer, "token", fmt::format(": {} refused", offered));
    auto tokens = read_token_answer(json);
    const auto until = tokens.access_token.empty() ? Deadline::min() : tokens.usable_until(kMargin);
    return {std::move(tokens.access_token), until, std::move(tokens.refresh_token)};
}

AccessToken ask_token_endpoint(ProviderCallContext& context, const net::FormFields& fields, std::stop_token cut) {
    return tokens_in(token_request(context, context.snapshot.auth().text("token_url"), fields, std::move(cut)),
                     "the credentials or the authorization were");
}

AccessToken client_credentials_grant(ProviderCallContext& context, std::stop_token cut) {
    auto fields = with_client({{"grant_type", "client_credentials"}}, context.snapshot);
    if (auto scopes = context.snapshot.auth().text("scopes"); !scopes.empty()) fields.emplace_back("scope", scopes);
    return ask_token_endpoint(context, fields, std::move(cut));
}

AccessToken refresh_grant(ProviderCallContext& context, std::stop_token cut) {
    const auto& snapshot = context.snapshot;
    auto& refresh_tokens = context.providers.connectors.refresh_tokens;
    const auto stored = secret_value(current_secrets(*store_reader(context.store), snapshot), kRefreshToken);
    if (stored.empty())
        throw CredentialsRefused(
            "this connection is not connected yet: the administrator clicks “Connect” in the console to authorize the "
            "account");
    const auto used = refresh_tokens.newest(context.net_key, stored);
    context.also_mask(used);
    auto token = ask_token_endpoint(
        context, with_client({{"grant_type", "refresh_token"}, {"refresh_token", used}}, snapshot), std::move(cut));
    refresh_tokens.replace(context.store, snapshot, stored, token.refresh_token);
    return token;
}

AccessToken oauth2_grant(ProviderCallContext& context, std::stop_token cut) {
    const auto grant = needs_authorization(context.snapshot.spec()) ? refresh_grant : client_credentials_grant;
    auto token = grant(context, std::move(cut));
    if (token.value.empty()) throw TokenNotFound("no access_token in the token response");
    return token;
}

AccessToken code_grant(ProviderCallContext& context, const net::FormFields& fields, std::stop_token cut) {
    const auto& snapshot = context.snapshot;
    auto token = tokens_in(
        authorization_code_request(context, snapshot.auth().text("token_url"), fields, std::move(cut)), "the code was");
    if (token.refresh_token.empty())
        throw Error(
            "the provider returned no refresh token (ask for offline access in the scopes; an OpenID provider may also "
            "need `prompt=consent` in the query of auth.authorize_url)");
    with_writer(context.store, "system", [&](db::Connection& db) {
        require_current(db, snapshot);
        store_entered_secrets(db, snapshot.connector, snapshot.connection, {{kRefreshToken, token.refresh_token}});
    });
    return token;
}

}  // namespace

std::string login_exchange_token(ProviderCallContext& context, std::optional<std::string_view> refused) {
    return cached_or_new(context, log_in, refused);
}

std::string oauth2_access_token(ProviderCallContext& context, std::optional<std::string_view> refused) {
    return cached_or_new(context, oauth2_grant, refused);
}

void oauth2_redeem_code(ProviderCallContext& context, const AuthorizationCode& code) {
    const auto fields = with_client({{"grant_type", "authorization_code"},
                                     {"code", code.code},
                                     {"redirect_uri", code.redirect_uri},
                                     {"code_verifier", code.verifier}},
                                    context.snapshot);
    const auto exchange = [fields](ProviderCallContext& own, std::stop_token cut) {
        return code_grant(own, fields, std::move(cut));
    };
    context.providers.connectors.tokens.renew(sign_in_by(context, exchange), context.cancel);
}

}  // namespace tavro
