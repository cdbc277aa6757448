#include "connections/read_identity.h"

#include "base/crypto.h"
#include "definitions/addresses.h"
#include "transforms/stream_transforms.h"

namespace tavro {

namespace {

std::string digest_of(const Json& parts) { return hex(sha256(json_text(parts))); }

// A password or a client's secret is renewed while its account stays the same. With `basic` it still counts: many
// services take their key as the password of a name that all callers share.
ConnectorSecrets account_secrets(const ConnectionSnapshot& snapshot) {
    auto secrets = entered_secrets(snapshot.connector, snapshot.secrets);
    const auto kind = sign_in_kind(snapshot.spec());
    if (kind == SignInKind::oauth2) secrets.erase(snapshot.auth().client_secret_secret);
    if (kind == SignInKind::login_exchange) secrets.erase(snapshot.auth().password_secret);
    return secrets;
}

// A plain digest of a short secret could be found by trying.
std::string account_mark(const Store& store, const ConnectionSnapshot& snapshot) {
    const auto key = store.derive("accounts of streams");
    const auto keyed = [&](const Json& account) {
        return hex(hmac_sha256({reinterpret_cast<const char*>(key.data()), key.size()}, json_text(account)));
    };
    // Empty where nobody knows whose browser reads the site.
    if (uses_session(snapshot.spec()) && secret_value(snapshot.secrets, kOwnerEntry).empty()) return "";
    if (!needs_authorization(snapshot.spec())) return keyed(account_secrets(snapshot));
    const auto who = secret_value(snapshot.secrets, kSignedInAs);
    return who.empty() || who.starts_with(kNobodyNamed) ? kNobodyNamed + who : keyed(who);
}

bool is_named(const std::string& account) { return !account.starts_with(kNobodyNamed); }

}  // namespace

SourceIdentity source_identity(const Store& store, const ConnectionSnapshot& snapshot) {
    return {place_digest(snapshot.spec()), account_mark(store, snapshot)};
}

bool is_other_source(const SourceIdentity& a, const SourceIdentity& b) {
    return a.place != b.place || (a.account != b.account && is_named(a.account) && is_named(b.account));
}

// A stream's cursor and state hold for what it reads, and nobody who changes that has to forget them. So whatever else
// comes to decide which records a run gets, or what rows they become, joins this. (Progress.*)
ReadIdentity read_identity(const Store& store, const ConnectionSnapshot& snapshot, const StreamSpec& stream) {
    return {source_identity(store, snapshot), form_digest(stream), stores_keyed_values(stream)};
}

std::string place_digest(const ConnectorSpec& spec) {
    return digest_of(Json::array({or_null(spec.base_url), or_null(spec.mcp_url), *spec.client_headers})) +
           digest_of(Json::array({sign_in_request(spec), spec.auth.token_path}));
}

std::string form_digest(const StreamSpec& stream) {
    return digest_of(Json::array({stream.code, *stream.paths, stream.types, *stream.transform, stream.key_columns,
                                  or_null(stream.incremental.cursor_field), or_null(stream.created_at),
                                  or_null(stream.updated_at), or_null(stream.deleted_flag), stream.raw}));
}

}  // namespace tavro
