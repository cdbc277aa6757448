/*
 * Reads connectors from the database and answers questions about their specifications: streams,
 * sign-in, secrets and values at a path. A row becomes a Connector whose specification is null
 * when its text does not parse; load_connector refuses that case, while find_connector and
 * all_connectors pass it on. The questions about authorization and secrets rest on sign_in_kind,
 * which maps the stored word to the enum by its position in one table.
 */
#include "definitions/connector.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "base/ascii.h"
#include "base/text.h"

namespace tavro {

namespace {

// In the order of SignInKind.
constexpr std::string_view kSignInWords[] = {"none",           "bearer", "header",  "query",    "basic",
                                             "login_exchange", "oauth2", "session", "mcp_oauth"};

// One step of a path. In an array the whole step must be an index within range: "1" and "+1" both
// find the second item, while "1x", "-1" and an empty step find nothing.
const Json* child(const Json& value, std::string_view step) {
    if (value.is_object()) {
        const auto found = value.find(step);
        return found == value.end() ? nullptr : &*found;
    }
    if (!value.is_array()) return nullptr;
    // from_chars takes no plus sign, so a single one is dropped first. In an object it remains
    // part of the member's name.
    if (step.starts_with('+')) step.remove_prefix(1);
    std::size_t index = 0;
    const auto [end, error] = std::from_chars(step.data(), step.data() + step.size(), index);
    return error == std::errc() && end == step.data() + step.size() && index < value.size() ? &value[index] : nullptr;
}

}  // namespace

bool is_connector_name(std::string_view name) { return is_snake_case(name, 41); }

std::string ascii_words(std::string_view text) {
    std::string words;
    for (const char c : lower(text)) {
        // A run of other characters gives one "_", and none at either end: " Hello, World! 2"
        // becomes "hello_world_2". A text without letters or digits gives an empty result.
        if (is_lower_or_digit(c)) {
            words += c;
        } else if (!words.empty() && words.back() != '_') {
            words += '_';
        }
    }
    if (words.ends_with('_')) words.pop_back();
    return words;
}

std::string quoted_names(const std::vector<std::string>& names) {
    // Without the case for an empty list, the format would print [""], which reads as one nameless
    // entry.
    return names.empty() ? "[]" : fmt::format("[\"{}\"]", join(names, "\", \""));
}

std::optional<Connector> find_connector(db::Connection& db, std::string_view name) {
    for (auto& row : db.query("SELECT version, spec, description FROM _tavro_connectors WHERE name=?", name))
        return Connector{
            std::string(name), row.integer(0), {name, parse_json(row.view(1)).value_or(nullptr)}, row.text(2)};
    return std::nullopt;
}

Connector load_connector(db::Connection& db, std::string_view name) {
    auto connector = find_connector(db, name);
    if (!connector) throw Error(fmt::format("unknown connector '{}': `connector_list`", name));
    if (connector->spec.is_null()) throw Error("stored specification unreadable");
    return std::move(*connector);
}

// The reader's handle lives until the end of this expression, so the connector is complete before
// it is released.
Connector load_connector(Store& store, std::string_view name) { return load_connector(*store_reader(store), name); }

std::vector<Connector> all_connectors(db::Connection& db) {
    std::vector<Connector> connectors;
    for (auto& row : db.query("SELECT name, version, spec, description FROM _tavro_connectors ORDER BY name"))
        connectors.push_back(
            {row.text(0), row.integer(1), {row.view(0), parse_json(row.view(2)).value_or(nullptr)}, row.text(3)});
    return connectors;
}

bool is_mcp_connector(const ConnectorSpec& spec) { return spec.mcp_url.has_value(); }

// The pointer leads into `spec.streams`: it is valid only as long as the specification lives and
// its list is not changed.
const StreamSpec* find_stream(const ConnectorSpec& spec, std::string_view name) {
    const auto found = std::ranges::find(spec.streams, name, &StreamSpec::name);
    return found == spec.streams.end() ? nullptr : &*found;
}

const StreamSpec& stream_by_name(const ConnectorSpec& spec, std::string_view name) {
    const auto* stream = find_stream(spec, name);
    if (!stream) throw Error(fmt::format("unknown stream '{}': {}", name, quoted_names(stream_names(spec))));
    return *stream;
}

std::vector<std::string> stream_names(const ConnectorSpec& spec) {
    std::vector<std::string> names;
    for (const auto& stream : spec.streams) names.push_back(stream.name);
    return names;
}

std::string_view sign_in_word(SignInKind kind) { return kSignInWords[static_cast<int>(kind)]; }

SignInKind sign_in_kind(const ConnectorSpec& spec) {
    // The position of the word becomes the enum value, so a new kind must be put at the same place
    // in both lists.
    const auto found = std::ranges::find(kSignInWords, spec.auth.kind.value_or(""));
    return found == std::end(kSignInWords) ? SignInKind::none : SignInKind(found - kSignInWords);
}

bool uses_session(const ConnectorSpec& spec) { return sign_in_kind(spec) == SignInKind::session; }

bool needs_authorization(const ConnectorSpec& spec) {
    const auto kind = sign_in_kind(spec);
    // OAuth 2 needs a person only under the `authorization_code` grant; with any other grant it
    // does not count here.
    return kind == SignInKind::mcp_oauth || (kind == SignInKind::oauth2 && spec.auth.grant == "authorization_code");
}

bool is_optional_secret(const ConnectorSpec& spec, std::string_view secret) {
    // An unset client secret is an empty name, so without the check for empty an empty `secret`
    // would match it.
    return needs_authorization(spec) && !secret.empty() && spec.auth.client_secret_secret == secret;
}

std::vector<std::string> needed_secrets(const ConnectorSpec& spec) {
    const auto& auth = spec.auth;
    std::vector<std::string> names;
    // Names come in this order, once each: if user and password share one secret, a person is
    // asked for it once.
    for (const auto& name :
         {auth.secret, auth.user_secret, auth.password_secret, auth.client_id_secret, auth.client_secret_secret})
        if (!name.empty() && !contains(names, name) && !is_optional_secret(spec, name)) names.push_back(name);
    return names;
}

const Json* json_at_path(const Json& value, std::string_view path) {
    if (const auto* whole = child(value, path)) return whole;
    // A member's own name may hold dots, so the longest name that fits comes first.
    for (auto dot = path.rfind('.'); dot != path.npos; dot = path.substr(0, dot).rfind('.')) {
        // For "a.b.c" the member "a.b" is tried before "a". If "c" is not found under "a.b", the
        // search goes on with "a" and the rest "b.c", so a longer name that leads nowhere does not
        // hide a shorter one that fits.
        const auto* member = child(value, path.substr(0, dot));
        const auto* found = member ? json_at_path(*member, path.substr(dot + 1)) : nullptr;
        if (found) return found;
    }
    return nullptr;
}

}  // namespace tavro
