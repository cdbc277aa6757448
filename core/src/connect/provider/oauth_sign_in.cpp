#include "provider/oauth_sign_in.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "connections/connection_changes.h"
#include "connections/connections.h"
#include "connections/made_for.h"
#include "definitions/addresses.h"
#include "definitions/whole_sight.h"
#include "link/pkce.h"
#include "net/url.h"
#include "provider/access_tokens.h"
#include "provider/connection_check.h"
#include "sign_in/oauth_states.h"

namespace tavro {

namespace {

constexpr std::size_t kVerifierBytes = 32, kMostRefusalCharacters = 500;
// Values of the parameter `prompt`.
constexpr const char *kChooseAccount = "select_account", *kSignInAnew = "login";

void require_ready_for_sign_in(const ConnectionSnapshot& snapshot) {
    if (sign_in_kind(snapshot.spec()) != SignInKind::oauth2 || !needs_authorization(snapshot.spec()))
        throw Error("this connector does not use OAuth2 authorization_code");
    check_connection_name(snapshot.connection);
    if (!missing_secrets(snapshot.spec(), snapshot.secrets).empty())
        throw Error("set the client id and client secret of this connection first (Connectors), then click Connect");
}

// Once another account is signed in, a provider that knows the browser would connect that one again, unasked.
std::string prompt_for(db::Connection& db, const ConnectionSnapshot& snapshot) {
    const auto& connector = snapshot.connector.name;
    const auto codes = connection_codes(db, connector);
    const bool has_other = std::ranges::any_of(codes, [&](const std::string& code) {
        return code != snapshot.connection && holds_sign_in(connection_secrets(db, connector, code));
    });
    return has_other ? kChooseAccount : "";
}

// Not every provider knows the first one, and a few refuse any.
std::string milder_prompt(std::string_view refused) { return refused == kChooseAccount ? kSignInAnew : ""; }

// What the definition has the provider ask stays, and a query may name a prompt only once.
net::Url with_prompt(const net::Url& url, const std::string& prompt) {
    auto fields = net::form_decode(url.query().value_or(""));
    const auto own = std::ranges::find(fields, "prompt", &net::FormFields::value_type::first);
    if (prompt.empty() || own == fields.end())
        return prompt.empty() ? url : url.with_query_fields({{"prompt", prompt}});
    if (!contains(split(own->second, ' '), prompt)) own->second += " " + prompt;
    return net::Url::parse(url.origin() + url.path()).value().with_query_fields(fields);
}

std::string authorize_url(const ConnectionSnapshot& snapshot, const std::string& redirect_uri, const std::string& state,
                          const std::string& challenge, const std::string& prompt) {
    const auto url = net::Url::parse(snapshot.auth().authorize_url);
    if (!url) throw Error("auth.authorize_url: an https address without credentials");
    net::FormFields fields = {
        {"response_type", "code"},      {"client_id", snapshot.auth_secret(&AuthSpec::client_id_secret)},
        {"redirect_uri", redirect_uri}, {"state", state},
        {"code_challenge", challenge},  {"code_challenge_method", "S256"}};
    if (const auto& scopes = snapshot.auth().scopes) fields.emplace_back("scope", *scopes);
    return with_nonce(with_prompt(*url, prompt).with_query_fields(fields), challenge).text();
}

// Makes the state of a new sign-in and the link that begins it.
std::string new_link(db::Connection& db, const Store& store, const ConnectionSnapshot& snapshot,
                     const std::string& redirect_uri, const std::string& prompt) {
    const auto pkce = make_pkce(kVerifierBytes);
    const auto state =
        save_oauth_state(db, store.workspace(), {snapshot.connector.name, snapshot.connection, pkce.verifier, prompt});
    return authorize_url(snapshot, redirect_uri, state, pkce.challenge, prompt);
}

// Tells the next sign-in of the same account from one of another, where the sign-in itself does not name it.
void note_account(Store& store, const ConnectionSnapshot& signed_in, const std::string& account) {
    if (account.empty() || !secret_value(signed_in.secrets, kSignedInAs).starts_with(kNobodyNamed)) return;
    with_writer(store, "system", [&](db::Connection& db) {
        if (still_current(db, signed_in)) name_account(store, db, signed_in, account);
    });
}

// The name of the account shows the person when they have signed in with another than they meant.
std::string connected_text(ProviderCallContext& context, std::string account) {
    const auto now = read_connection(context.store, context.net_key.connector, context.net_key.connection);
    record_connection_works(context.store, now);
    if (account.empty() && now.spec().auth_check && now.spec().auth_check->account_path) {
        account =
            check_sign_in(context.providers, context.store, now, context.person, context.cancel).account.value_or("");
        note_account(context.store, now, account);
    }
    return fmt::format("{} ({}) is connected{}{}.", context.net_key.connector, context.net_key.connection,
                       account.empty() ? "" : " as " + account, sign_in_end_text(now.secrets));
}

}  // namespace

std::string oauth_redirect_uri(std::string_view public_address) {
    return net::without_trailing_slashes(public_address) + "/oauth/callback";
}

Json connector_oauth_start(const Caller& caller, std::string_view connector, std::string_view connection,
                           const std::string& redirect_uri) {
    require_connector_manager(caller, connector);
    const auto link = with_writer(caller.store, "system", [&](db::Connection& db) {
        const auto snapshot = read_connection(db, connector, code_as_stored(db, connector, connection));
        require_ready_for_sign_in(snapshot);
        return new_link(db, caller.store, snapshot, redirect_uri, prompt_for(db, snapshot));
    });
    return {
        {"authorize_url", link},
        {"redirect_uri", redirect_uri},
        {"note", "the redirect address must be registered at the provider; open the link with the account to connect"}};
}

OAuthOutcome connector_oauth_callback(Providers& providers, Store& store, const OAuthCallback& callback,
                                      std::stop_token cancel) {
    if (!is_known_oauth_state(*store_reader(store), callback.state)) throw Error(kUnknownAuthorizationLink);
    // State and definition are read together, so that the code goes to no address that was stored after the start.
    PendingSignIn pending;
    std::string next_link;
    auto snapshot = with_writer(store, "system", [&](db::Connection& db) {
        auto taken = take_oauth_state(db, callback.state);
        if (!taken) throw Error(kUnknownAuthorizationLink);
        pending = std::move(*taken);
        auto own = read_connection(db, pending.connector, pending.connection);
        if (callback.error == "invalid_request" && !pending.prompt.empty())
            next_link = new_link(db, store, own, callback.redirect_uri, milder_prompt(pending.prompt));
        return own;
    });
    if (!next_link.empty()) return {.sentence = "", .next_link = next_link, .host = ""};
    // Only now, because anybody could put a text on the page of a link that nobody asked for.
    if (!callback.error.empty())
        throw Error(fmt::format(
            "the provider refused: {}",
            abridged(callback.refusal.empty() ? callback.error : callback.refusal, kMostRefusalCharacters)));
    require_ready_for_sign_in(snapshot);
    // Another account may sign in now.
    snapshot.secrets.erase(kSignedInAs);
    const auto context =
        std::make_shared<ProviderCallContext>(providers, store, std::move(snapshot), "", std::move(cancel));
    auto account = oauth2_redeem_code(*context, {callback.code, callback.redirect_uri, pending.verifier});
    record_audit(store, "system", "oauth_connected", "ok", pending.connector + "/" + pending.connection);
    return {.sentence = connected_text(*context, std::move(account)),
            .next_link = "",
            .host = provider_host(context->snapshot.spec()).value_or("")};
}

}  // namespace tavro
