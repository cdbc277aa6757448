#include "connections/connection_changes.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "connections/connections.h"
#include "connections/last_runs.h"
#include "connections/schedules.h"
#include "definitions/whole_sight.h"
#include "outbox/resolutions.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestSecret = 4000;
constexpr std::size_t kLongestLabel = 60;

const std::string kForgetCheck =
    "UPDATE _tavro_connections SET sign_in_refusal=NULL, checked_at=NULL, check_ok=NULL, check_detail=NULL, "
    "check_refused=NULL WHERE connector=? ";

void audit(const Caller& caller, std::string_view action, std::string_view connector, std::string_view connection) {
    record_audit(caller.store, caller.person.email, action, "ok", fmt::format("{}/{}", connector, connection));
}

std::string auth_kind(const Connector& connector) { return connector.spec.auth.kind.value_or(""); }

void ensure_row(db::Connection& db, const Connector& connector, std::string_view code) {
    db.run(
        "INSERT OR IGNORE INTO _tavro_connections(connector,connection,label,is_default,auth_kind) VALUES(?1,?2,?2,0,?3)",
        connector.name, code, auth_kind(connector));
}

void make_default(db::Connection& db, const Connector& connector, std::string_view code) {
    ensure_row(db, connector, code);
    db.run("UPDATE _tavro_connections SET is_default=(connection=?2) WHERE connector=?1", connector.name, code);
}

// Without a mark the first code is the default, so a new code could take its place unasked.
void ensure_connection(db::Connection& db, const Connector& connector, std::string_view code) {
    const auto stored = stored_connections(db, connector.name);
    if (std::ranges::count(stored, code, &StoredConnection::code) == 0)
        make_default(db, connector, stored.empty() ? code : default_among(stored).code);
    ensure_row(db, connector, code);
}

// Agents may name a code in any case, so a new one differs from the others by more than that.
std::string new_code(std::string_view label, const std::vector<StoredConnection>& stored) {
    const auto stem = code_of_label(label);
    if (stem.empty()) throw Error("the name needs at least one letter or digit");
    auto code = stem;
    const auto is_alike = [&](const StoredConnection& other) { return lower(other.code) == lower(code); };
    for (int number = 2; std::ranges::any_of(stored, is_alike); ++number) {
        const auto ending = fmt::format("_{}", number);
        code = stem.substr(0, kLongestConnectionCode - ending.size()) + ending;
    }
    return code;
}

// Gives the code of the connection.
std::string save_label(db::Connection& db, const Connector& connector, const std::optional<std::string>& given,
                       std::string_view label) {
    if (label.empty() || char_count(label) > kLongestLabel) throw Error("a name of 1 to 60 characters is required");
    if (given) require_connection(db, connector.name, *given);
    const auto stored = stored_connections(db, connector.name);
    const auto code = given ? *given : new_code(label, stored);
    for (const auto& other : stored)
        if (other.code != code && lower(other.label) == lower(label))
            throw Error(fmt::format("a connection called '{}' already exists on {}: choose another name", label,
                                    connector.name));
    ensure_connection(db, connector, code);
    db.run("UPDATE _tavro_connections SET label=?, updated_at=datetime('now') WHERE connector=? AND connection=?",
           label, connector.name, code);
    return code;
}

void record_check(db::Connection& db, const ConnectionSnapshot& checked, CheckOutcome outcome,
                  std::string_view detail) {
    ensure_row(db, checked.connector, checked.connection);
    db.run(
        "UPDATE _tavro_connections SET checked_at=datetime('now'), check_ok=?, check_refused=?, check_detail=? "
        "WHERE connector=? AND connection=?",
        outcome == CheckOutcome::accepted, outcome == CheckOutcome::refused, detail, checked.connector.name,
        checked.connection);
    if (outcome == CheckOutcome::accepted) settle_missing_sign_in(db, checked.connector.name, checked.connection);
}

void forget_check(db::Connection& db, std::string_view connector, std::string_view connection) {
    db.run(kForgetCheck + "AND connection=?", connector, connection);
    hasten_outbox_entries(db, connector, connection);
}

void sign_in_renewed(db::Connection& db, std::string_view connector, std::string_view connection) {
    forget_check(db, connector, connection);
    settle_missing_sign_in(db, connector, connection);
    resume_schedules_of_connection(db, connector, connection);
}

// A browser shares its session again whenever a cookie changes, which mends nothing that works.
bool is_working_session(db::Connection& db, const Connector& connector, std::string_view connection) {
    return uses_session(connector.spec) &&
           holds_session(connector.spec, connection_secrets(db, connector.name, connection)) &&
           db.count(
               "SELECT count(*) FROM _tavro_connections WHERE connector=? AND connection=? "
               "AND (sign_in_refusal IS NOT NULL OR check_ok=0)",
               connector.name, connection) == 0;
}

// Absent when no connection is stored.
std::optional<std::string> oldest_connection(db::Connection& db, std::string_view connector) {
    const auto with_row = db.find<std::string>(
        "SELECT connection FROM _tavro_connections WHERE connector=? ORDER BY rowid LIMIT 1", connector);
    if (with_row) return with_row;
    const auto stored = stored_connections(db, connector);
    return stored.empty() ? std::nullopt : std::optional(stored.front().code);
}

}  // namespace

// What the connection has read stays noted, since its rows stay too: an account that gets the same code replaces them.
void delete_connection(db::Connection& db, std::string_view connector, std::string_view code) {
    for (const char* table :
         {"_tavro_connector_secrets", "_tavro_connections", "_tavro_connector_state", "_tavro_oauth_states"})
        db.run(fmt::format("DELETE FROM {} WHERE connector=? AND connection=?", table), connector, code);
    // LIKE would take the "_" of a code as a wildcard.
    db.run("DELETE FROM _tavro_watermarks WHERE source=?1 AND substr(name, -length(?2) - 1) = '@' || ?2", connector,
           code);
    // The watermarks of this one code are named by their stream alone.
    if (code == kDefaultConnection)
        db.run("DELETE FROM _tavro_watermarks WHERE source=? AND instr(name, '@') = 0", connector);
    end_schedules_of_connection(db, connector, code);
}

void forget_connector_secrets(db::Connection& db, std::string_view connector) {
    // A connection may exist through its secrets alone, and would go with them.
    db.run(
        "INSERT OR IGNORE INTO _tavro_connections(connector,connection,label) "
        "SELECT connector, connection, connection FROM _tavro_connector_secrets WHERE connector=?",
        connector);
    db.run("DELETE FROM _tavro_connector_secrets WHERE connector=?", connector);
    db.run(kForgetCheck, connector);
    db.run("DELETE FROM _tavro_oauth_states WHERE connector=?", connector);
}

ConnectorSecrets checked_secrets(const Connector& connector, const Json& values) {
    std::vector<std::string> declared;
    for (const auto& secret : connector.spec.secrets) declared.push_back(secret.name);
    ConnectorSecrets secrets;
    for (const auto& [name, value] : values.items()) {
        if (!contains(declared, name))
            throw Error(fmt::format("unknown secret '{}': declared secrets are {}", name, quoted_names(declared)));
        // Whoever copies a key from a web page often gets blanks around it. A password may have some of its own.
        const bool is_key = name == connector.spec.auth.secret;
        const auto text = is_key ? std::string(trim(text_or_empty(value))) : text_or_empty(value);
        const bool may_be_empty = value.is_string() && is_optional_secret(connector.spec, name);
        if ((text.empty() && !may_be_empty) || char_count(text) > kLongestSecret)
            throw Error(fmt::format("secret '{}': a non-empty text of at most {} characters", name, kLongestSecret));
        secrets[name] = text;
    }
    return secrets;
}

ConnectorSecrets save_entered_secrets(db::Connection& db, const Connector& connector, std::string_view connection,
                                      const ConnectorSecrets& secrets) {
    if (!secrets.empty()) {
        ensure_connection(db, connector, connection);
        db.run("UPDATE _tavro_connections SET auth_kind=? WHERE connector=? AND connection=?", auth_kind(connector),
               connector.name, connection);
        if (!is_working_session(db, connector, connection)) sign_in_renewed(db, connector.name, connection);
    }
    return connection_secrets_merge(db, connector.name, connection, secrets);
}

Json connector_secrets_set(TokenCache& tokens, const Caller& caller, std::string_view connector,
                           std::string_view connection, const Json& values) {
    require_connector_manager(caller, connector);
    std::string code;
    const auto stored = with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        const auto definition = load_connector(db, connector);
        check_connection_name(connection);
        code = code_as_stored(db, connector, connection);
        return save_entered_secrets(db, definition, code, checked_secrets(definition, values));
    });
    tokens.forget_connector(caller.store.workspace(), connector);
    record_audit(caller.store, caller.person.email, "connector_secrets", "ok", connector);
    Json names = Json::array();
    for (const auto& secret : stored) names.push_back(secret.first);
    return {{"connector", connector}, {"connection", code}, {"secrets_set", std::move(names)}};
}

Json save_connection(TokenCache& tokens, const Caller& caller, std::string_view connector, const ConnectionForm& form) {
    require_connector_manager(caller, connector);
    const auto label = trim(form.label);
    const auto code = with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        const auto definition = load_connector(db, connector);
        auto saved = save_label(db, definition, form.connection, label);
        save_entered_secrets(db, definition, saved, checked_secrets(definition, form.values));
        return saved;
    });
    if (!form.values.empty()) tokens.forget_connector(caller.store.workspace(), connector);
    const auto* change = form.values.empty() ? "connection_changed" : "connector_secrets";
    audit(caller, form.connection ? change : "connection_added", connector, code);
    return {{"connector", connector}, {"connection", code}, {"label", label}, {"created", !form.connection}};
}

Json connection_remove(TokenCache& tokens, const Caller& caller, std::string_view connector,
                       std::string_view connection) {
    require_connector_manager(caller, connector);
    const auto new_default = with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        const auto definition = load_connector(db, connector);
        require_connection(db, connector, connection);
        const bool was_default = default_connection(db, connector) == connection;
        delete_connection(db, connector, connection);
        auto successor = was_default ? oldest_connection(db, connector) : std::nullopt;
        if (successor) make_default(db, definition, *successor);
        return successor;
    });
    tokens.forget({caller.store.workspace(), std::string(connector), std::string(connection)});
    if (new_default) audit(caller, "connection_default", connector, *new_default);
    audit(caller, "connection_removed", connector, connection);
    return {{"connector", connector},
            {"removed", connection},
            {"note", "the rows already brought in stay, with their `_connection`"}};
}

Json connection_set_default(const Caller& caller, std::string_view connector, std::string_view connection) {
    require_connector_manager(caller, connector);
    with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        const auto definition = load_connector(db, connector);
        require_connection(db, connector, connection);
        make_default(db, definition, connection);
    });
    audit(caller, "connection_default", connector, connection);
    return {{"connector", connector}, {"default", connection}};
}

void record_connection_check(Store& store, const ConnectionSnapshot& checked, CheckOutcome outcome,
                             std::string_view detail) {
    with_writer(store, "system", [&](db::Connection& db) {
        if (still_current(db, checked)) record_check(db, checked, outcome, detail);
    });
}

void record_connection_works(Store& store, const ConnectionSnapshot& proven) {
    const auto& connector = proven.connector.name;
    // A connector without any sign-in has nothing that could be accepted.
    if (proven.secrets.empty() || is_accepted_connection(*store_reader(store), connector, proven.connection)) return;
    with_writer(store, "system", [&](db::Connection& db) {
        if (!still_current(db, proven)) return;
        forget_check(db, connector, proven.connection);
        record_check(db, proven, CheckOutcome::accepted, "accepted");
    });
}

void record_sign_in_refusal(Store& store, const ConnectionSnapshot& refused, std::string_view text,
                            MendedBy mended_by) {
    with_writer(store, "system", [&](db::Connection& db) {
        const auto is_same_sign_in = [&] {
            const auto now = read_connection(db, refused.connector.name, refused.connection);
            return sign_in_basis(now) == sign_in_basis(refused);
        };
        if (!still_current(db, refused) || !is_same_sign_in()) return;
        record_check(db, refused, CheckOutcome::refused, text);
        db.run("UPDATE _tavro_connections SET sign_in_refusal=?, definition_mends=? WHERE connector=? AND connection=?",
               text, mended_by == MendedBy::definition, refused.connector.name, refused.connection);
    });
}

void record_sign_in_renewal(const Caller& caller, std::string_view connector, std::string_view connection) {
    if (!sign_in_refusal(*store_reader(caller.store), connector, connection)) return;
    require_connector_manager(caller, connector);
    with_writer(caller.store, caller.person.email,
                [&](db::Connection& db) { sign_in_renewed(db, connector, connection); });
}

void sign_in_redefined(db::Connection& db, std::string_view connector) {
    db.run(kForgetCheck + "AND sign_in_refusal IS NOT NULL AND definition_mends", connector);
    hasten_outbox_entries(db, connector);
}

}  // namespace tavro
