/*
 * Checks the `auth` member of a definition and gives the object that is stored for it. chosen_kind
 * picks one entry from the table in auth_kinds, members that this kind does not take are refused,
 * and check_auth then goes through the entry's members. Each value is the given one, the one under
 * the alias or the fallback, and is tested by its form. Fallbacks are written out, so the stored
 * object does not depend on the table's later defaults.
 */
#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/error.h"
#include "base/similar.h"
#include "base/text.h"
#include "definitions/addresses.h"
#include "definitions/connector.h"
#include "definitions/headers.h"
#include "definitions/package_checks.h"
#include "definitions/validation.h"

namespace tavro {

namespace {

// Each form is a test in has_form. `text` may be empty, as a prefix often is, while `word` may
// not. Secrets, addresses and scopes are treated further in check_member.
enum class Form { text, word, secret, stored_name, header, headers, address, object, flag, grant, scopes };

struct Member {
    const char* name;
    Form form;
    Json fallback = nullptr;  // a member without one is required, unless it is optional
    bool optional = false;
    const char* alias = nullptr;  // read when the member is absent
};

struct Kind {
    SignInKind kind;
    std::vector<Member> members = {};
    bool for_mcp = false;  // whether remote MCP servers take it too
};

// The connector builder's texts teach `name` for the header and the parameter.
std::vector<Kind> auth_kinds() {
    using enum Form;
    return {
        {.kind = SignInKind::none, .for_mcp = true},
        {SignInKind::bearer, {{"secret", secret}}, true},
        {SignInKind::header,
         {{"secret", secret}, {"header", header, "X-Api-Key", false, "name"}, {"prefix", text, ""}},
         true},
        {SignInKind::query, {{"secret", secret}, {"param", word, "api_key", false, "name"}}},
        {SignInKind::basic, {{"user_secret", secret}, {"password_secret", secret}}, true},
        {SignInKind::login_exchange,
         {{"login_url", address},
          {"body", object},
          {"token_path", word},
          {"user_secret", secret, "login"},
          {"password_secret", secret, "password"},
          {"form", flag, false},
          {.name = "login_headers", .form = headers, .optional = true},
          {"header", header, "Authorization"},
          {"prefix", text, "Bearer "}}},
        {SignInKind::oauth2,
         {{"grant", grant},
          {"token_url", address},
          {"authorize_url", address},
          {.name = "scopes", .form = scopes, .optional = true},
          {"client_id_secret", secret, "client_id"},
          {"client_secret_secret", secret, "client_secret"}}},
        {SignInKind::session,
         {{"cookies_secret", stored_name, "session_cookies"}, {"headers_secret", stored_name, "session_headers"}}},
        {.kind = SignInKind::mcp_oauth, .for_mcp = true},
    };
}

Kind chosen_kind(JsonView spec) {
    // A definition without `auth` is of kind none, which web APIs and MCP servers both take.
    const auto chosen = spec.has("auth") ? spec["auth"].text("kind") : "none";
    std::vector<std::string> allowed;
    for (auto& kind : auth_kinds()) {
        // An MCP server takes the kinds that are marked for it, and a web API takes all but
        // mcp_oauth. So basic is open to both, while query is refused for an MCP server.
        if (!(spec.has("mcp_url") ? kind.for_mcp : kind.kind != SignInKind::mcp_oauth)) continue;
        if (sign_in_word(kind.kind) == chosen) return std::move(kind);
        // Holds just the kinds passed so far, but it is read only when none matched, and by then
        // it is complete.
        allowed.emplace_back(sign_in_word(kind.kind));
    }
    throw Error("auth.kind: " + join(allowed, " | "));
}

// A server that is shared among several sites picks one by the header Host, and would hand it the secrets.
bool is_auth_header(std::string_view name) { return is_header_name(name) && !ascii_iequals(name, "host"); }

bool is_header_texts(const Json& headers) {
    if (!headers.is_object()) return false;
    // An object without headers passes. One bad name or one value that is not text refuses the
    // whole object.
    for (const auto& [name, value] : headers.items())
        if (!is_auth_header(name) || !value.is_string()) return false;
    return true;
}

bool has_form(const Json& value, Form form) {
    // Anything that is not text reads as empty here, so the forms that need text refuse numbers
    // and objects without a test of their own.
    const auto text = text_or_empty(value);
    switch (form) {
        case Form::text:
            return value.is_string();
        case Form::word:
        case Form::secret:
        case Form::address:
            return !text.empty();
        case Form::stored_name:
            // Follows the rule for connector names and, unlike `secret`, does not have to be
            // declared in `secrets`.
            return is_connector_name(text);
        case Form::header:
            return is_auth_header(text);
        case Form::headers:
            return is_header_texts(value);
        case Form::object:
            return value.is_object();
        case Form::flag:
            return value.is_boolean();
        case Form::grant:
            return text == "client_credentials" || text == "authorization_code";
        case Form::scopes:
            return value.is_string() || text_list(value);
    }
    return false;
}

bool is_declared(JsonView spec, const Json& secret) {
    return std::ranges::any_of(spec.list("secrets"),
                               [&](const Json& entry) { return member(entry, "name") == secret; });
}

// A member that was dropped unseen would be missed only when the sign-in fails.
void refuse_members_of_other_kinds(JsonView auth, const Kind& kind) {
    // Names are what the refusal offers; known ones are accepted but not offered. That is why an
    // alias goes into the second list.
    std::vector<std::string> names, known = {"kind", "source", "methods"};
    for (const auto& rule : kind.members) {
        names.emplace_back(rule.name);
        if (rule.alias) known.emplace_back(rule.alias);
    }
    for (const auto& [name, value] : auth.json().items()) {
        // A null member counts as absent, so it is not refused even under an unknown name.
        if (value.is_null() || contains(names, name) || contains(known, name)) continue;
        const auto meant = name_meant(name, names);
        throw Error(fmt::format("auth.{}: unknown for kind {}, which takes {}{}", name, sign_in_word(kind.kind),
                                names.empty() ? "nothing else" : join(names, ", "),
                                meant ? fmt::format(": `{}` was probably meant", *meant) : ""));
    }
}

const Json& given_value(JsonView auth, const Member& rule) {
    // The proper name wins when the alias is given as well. The result refers into the definition
    // or into the rule, so both must outlive it.
    if (auth.has(rule.name)) return auth.json(rule.name);
    return rule.alias && auth.has(rule.alias) ? auth.json(rule.alias) : rule.fallback;
}

bool may_be_absent(JsonView auth, const Member& rule) {
    // Nobody is sent to a sign-in page when the connector signs in as itself.
    return rule.optional ||
           (rule.name == std::string_view("authorize_url") && auth.text("grant") == "client_credentials");
}

Json check_member(JsonView spec, const Kind& kind, const Member& rule, const Json& value, const AddressRule& addresses,
                  const std::stop_token& cancel) {
    const auto label = fmt::format("auth.{}", rule.name);
    // Comes first, because the steps below read the value as text and would throw a JSON error on
    // anything else.
    if (!has_form(value, rule.form))
        throw Error(fmt::format("{}: missing or invalid for kind {}", label, sign_in_word(kind.kind)));
    // Holds for fallbacks too: an oauth2 sign-in that leaves out client_id_secret gets
    // 'client_id', and a secret of that name has to be declared.
    if (rule.form == Form::secret && !is_declared(spec, value))
        throw Error(
            fmt::format("{0}: the secret '{1}' is not declared in `secrets`: add {{name: '{1}', label: '…'}} there",
                        label, value.get<std::string>()));
    // Looks up the host, so this can take time or be cancelled. The address is stored without
    // blanks at its ends.
    if (rule.form == Form::address) return check_address(value.get<std::string>(), label, addresses, cancel);
    // Both spellings are stored as one text: ['read', 'write'] becomes 'read write'.
    if (rule.form == Form::scopes && value.is_array()) return join(*text_list(value), " ");
    return value;
}

}  // namespace

Json check_auth(JsonView spec, const AddressRule& addresses, const std::stop_token& cancel) {
    const auto auth = spec["auth"];
    const auto kind = chosen_kind(spec);
    // Comes before the members are checked, so a misspelt name is reported as such and not as a
    // missing member.
    refuse_members_of_other_kinds(auth, kind);
    Json stored = {{"kind", sign_in_word(kind.kind)}};
    for (const auto& rule : kind.members) {
        const auto& value = given_value(auth, rule);
        // An absent member that is required goes on to check_member as null and is refused there.
        // One that may be absent is left out when null, but checked like the rest when it is
        // given.
        if (!value.is_null() || !may_be_absent(auth, rule))
            stored[rule.name] = check_member(spec, kind, rule, value, addresses, cancel);
    }
    keep_auth_fields(stored, auth, addresses);
    return stored;
}

}  // namespace tavro
