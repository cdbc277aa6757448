#include "provider/oauth_sign_in.h"

#include <fmt/format.h>

#include "base/text.h"
#include "connectors/connection_code.h"
#include "connectors/connections.h"
#include "connectors/oauth_states.h"
#include "link/pkce.h"
#include "net/url.h"
#include "provider/access_tokens.h"

namespace tavro {

namespace {

constexpr std::size_t kVerifierBytes = 32, kMostRefusalCharacters = 500;

void require_ready_for_sign_in(const ConnectionSnapshot& snapshot) {
    if (sign_in_kind(snapshot.spec()) != SignInKind::oauth2 || !needs_authorization(snapshot.spec()))
        throw Error("this connector does not use OAuth2 authorization_code");
    check_connection_name(snapshot.connection);
    if (!missing_secrets(snapshot.spec(), snapshot.secrets).empty())
        throw Error(
            "set the client id and client secret of this connection first (Connectors and secrets), then click Connect");
}

std::string authorize_url(const ConnectionSnapshot& snapshot, const std::string& redirect_uri, const std::string& state,
                          const std::string& challenge) {
    const auto url = net::Url::parse(snapshot.auth().text("authorize_url"));
    if (!url) throw Error("auth.authorize_url: an https address without credentials");
    net::FormFields fields = {{"response_type", "code"},      {"client_id", snapshot.auth_secret("client_id_secret")},
                              {"redirect_uri", redirect_uri}, {"state", state},
                              {"code_challenge", challenge},  {"code_challenge_method", "S256"}};
    if (const auto scopes = snapshot.auth().maybe_text("scopes")) fields.emplace_back("scope", *scopes);
    return url->with_query_fields(fields).text();
}

}  // namespace

std::string oauth_redirect_uri(std::string_view public_address) {
    return net::without_trailing_slashes(public_address) + "/oauth/callback";
}

Json connector_oauth_start(Store& store, std::string_view connector, std::string_view connection,
                           const std::string& redirect_uri) {
    const auto link = with_writer(store, "system", [&](db::Connection& db) {
        const auto snapshot = read_connection(db, connector, code_as_stored(db, connector, connection));
        require_ready_for_sign_in(snapshot);
        const auto pkce = make_pkce(kVerifierBytes);
        const auto state = store_oauth_state_save(db, store.workspace(),
                                                  {snapshot.connector.name, snapshot.connection, pkce.verifier});
        return authorize_url(snapshot, redirect_uri, state, pkce.challenge);
    });
    return {
        {"authorize_url", link},
        {"redirect_uri", redirect_uri},
        {"note", "the redirect address must be registered at the provider; open the link with the account to connect"}};
}

std::string connector_oauth_callback(Providers& providers, Store& store, const OAuthCallback& callback,
                                     std::stop_token cancel) {
    if (!store_oauth_state_known(*store_reader(store), callback.state)) throw Error(kUnknownAuthorizationLink);
    // State and definition are read together, so that the code goes to no address that was stored after the start.
    std::string verifier;
    auto snapshot = with_writer(store, "system", [&](db::Connection& db) {
        const auto pending = store_oauth_state_take(db, callback.state);
        if (!pending) throw Error(kUnknownAuthorizationLink);
        verifier = pending->verifier;
        return read_connection(db, pending->connector, pending->connection);
    });
    // Only now, because anybody could put a text on the page of a link that nobody asked for.
    if (!callback.refusal.empty())
        throw Error(fmt::format("the provider refused: {}", abridged(callback.refusal, kMostRefusalCharacters)));
    require_ready_for_sign_in(snapshot);
    const auto context =
        std::make_shared<ProviderCallContext>(providers, store, std::move(snapshot), std::move(cancel));
    oauth2_redeem_code(*context, {callback.code, callback.redirect_uri, verifier});
    const auto& key = context->net_key;
    store_audit(store, "system", "oauth_connected", "ok", key.connector + "/" + key.connection);
    return fmt::format("{} ({}) is connected. You can close this page.", key.connector, key.connection);
}

}  // namespace tavro
