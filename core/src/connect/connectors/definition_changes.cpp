/*
 * Turns a new specification, or an edit of one stream, into the next stored version of a
 * connector. Both routes build a `Change`, which holds the definition lock of the workspace, then
 * read the stored version, check that the person sees it whole, and hand the new specification to
 * `Change::store`. The checks that may take long run there before the writer is taken; those that
 * compare with other stored definitions run inside it, next to the saving. The answer then tells
 * what comes next: secrets to set, a sign-in, a dry run, or schedules to enable again.
 */
#include "connectors/definition_changes.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <set>

#include "base/json_view.h"
#include "base/text.h"
#include "catalog/visible.h"
#include "connections/connections.h"
#include "connectors/owned_tables.h"
#include "connectors/versions.h"
#include "db/limits.h"
#include "definitions/placeholder_stream.h"
#include "definitions/validation.h"
#include "definitions/whole_sight.h"
#include "defs/visible_definitions.h"
#include "sign_in/live_connectors.h"
#include "sign_in/sessions.h"

namespace tavro {

namespace {

constexpr std::string_view kTryIt = "`connector_test`, then `connector_run(dry_run=true)`";

using Streams = std::vector<StreamSpec>;

// One person's change of one connector, from reading the stored version to storing the next.
class Change {
  public:
    // Build it before loading the stored version. Otherwise a version that another person stores
    // in between would be overwritten from a stale copy. `caller` and its store are kept by
    // reference and must outlive the change.
    Change(LiveConnectors& live, const Caller& caller, std::string_view name, std::stop_token cancel)
        : live_(live),
          caller_(caller),
          store_(caller.store),
          name_(name),
          cancel_(std::move(cancel)),
          lock_(live.lock_definitions(caller.store.workspace())),
          sight_(definition_sight(caller)) {}

    const Sight& sight() const { return sight_; }

    // In place of the version `before`, if there is one. For the code of the stream `answered` the person answers
    // alone.
    StoredVersion store(const ConnectorSpec& before, const Json& given, std::string_view description,
                        std::string_view answered = {}) {
        refuse_hidden_tables({name_, given});
        const auto known = without_placeholder(name_, refuse_unknown_members(given, before));
        // Validation may look up a host, so it runs before the writer is taken and does not keep
        // others waiting for the database.
        auto spec = validate_connector_spec(store_, name_, known, live_.rules, cancel_);
        // Ownership is checked in the same writer callback that saves, so no other connector can
        // claim one of the tables between the check and the saving.
        auto stored = with_writer(store_, caller_.person.email, [&](db::Connection& db) {
            check_one_owner_per_table(db, spec.streams);
            require_fitting_semver(before, spec);
            // The stream limit does not bound the time: each column that a table gains makes SQLite read the whole
            // schema again.
            return db::within_limits(db, db::kLongTime, [&] {
                // `spec` is moved away here; whatever follows reads the definition from the
                // result.
                return save_connector_version(db, sight_, name_, std::move(spec), description, answered, cancel_);
            });
        });
        // Comes after the writer has finished: if the saving throws, the stored secrets are
        // unchanged and the cached tokens still belong to them.
        if (stored.secrets_forgotten) live_.tokens.forget_connector(store_.workspace(), name_);
        return stored;
    }

  private:
    // This comes before every other refusal about a table, since those tell its kind or its owner.
    void refuse_hidden_tables(const ConnectorSpec& spec) const {
        // With full sight no name can be hidden, so the reading of all streams is spared.
        if (sight_.sees_everything()) return;
        VisibleDefinitions visible(caller_);
        auto db = store_reader(store_);
        std::set<std::string> reserved;
        // Collects the target tables of all stored streams, since a stream may claim a name for
        // which no ownership is recorded.
        for (const auto& stream : all_streams(*db)) reserved.insert(stream.target_table);
        for (const auto& stream : spec.streams) {
            const auto& table = stream.target_table;
            // A table with an owner is hidden if the person does not see the object. Without an
            // owner, the name counts as hidden only if some stream claims it and the person does
            // not see it. A name such as `new_orders` that has no owner and is in no stream is
            // therefore not hidden and goes on to the next check.
            const bool hidden = table_ownership(*db, table) ? !seen_object(*db, sight_, visible, table)
                                                            : reserved.contains(table) && !sight_.sees(table);
            if (hidden) refuse_taken_name(table);
            refuse_deciding_table(sight_, table);
        }
    }

    LiveConnectors& live_;
    const Caller& caller_;
    Store& store_;
    const std::string name_;
    const std::stop_token cancel_;
    // Declared before `sight_` because members are initialised in this order: what the person may
    // see is then worked out with the lock already held. It is released when the `Change` goes out
    // of scope, after the answer is built.
    const LiveConnectors::DefinitionLock lock_;
    const Sight sight_;
};

// What a person has to do before the default connection can be used; empty when that is nothing.
std::string persons_step(TokenCache& tokens, Store& store, const Connector& connector,
                         const std::vector<std::string>& missing) {
    const auto& spec = connector.spec;
    // Missing secrets come first, and the sign-in is then not looked up at all. With `id` and
    // `key` missing and a sign-in needed, the text is “an administrator sets the secrets id, key
    // in the console and clicks “Connect” there”.
    if (!missing.empty()) {
        return fmt::format("an administrator sets the secrets {} in the console{}", join(missing, ", "),
                           needs_authorization(spec) ? " and clicks “Connect” there" : "");
    }
    if (!needs_authorization(spec)) return "";
    auto db = store_reader(store);
    const auto connection = default_connection(*db, connector.name);
    const auto secrets = connection_secrets(*db, connector.name, connection);
    const bool signed_in = is_connected(tokens, {store.workspace(), connector.name, connection}, spec, secrets);
    return signed_in ? "" : "an administrator clicks “Connect” in the console to sign in";
}

std::string next_step(const StoredVersion& stored, const std::string& persons_step) {
    constexpr std::string_view kThen = "`connector_test` works without it, `connector_run(dry_run=true)` after it";
    // Told even when `persons_step` is empty: the default connection may need nothing while other
    // connections have just lost their sign-ins.
    if (stored.secrets_forgotten) {
        return fmt::format(
            "the address or the way of signing in changed, so the secrets and sign-ins of all its connections were "
            "removed: {}; {}",
            persons_step.empty() ? "a person connects them again where they need a sign-in" : persons_step, kThen);
    }
    return persons_step.empty() ? fmt::format("try this version: {}", kTryIt)
                                : fmt::format("{}; {}", persons_step, kThen);
}

// An agent that does not hear of it would leave the tables without their updates.
void tell_paused_schedules(const StoredVersion& stored, Json& answer) {
    const auto& paused = stored.schedules_paused;
    if (paused.empty()) return;
    answer["schedules_paused"] = paused;
    // Extends the `next` that is already in the answer, so both callers fill in the answer before
    // they call this.
    answer["next"] = fmt::format(
        "{}. This change paused the schedule of {}: after a clean dry run, `connector_schedule_request_enable` asks a "
        "person to enable it again",
        answer["next"].get<std::string>(), join(paused, ", "));
}

// The edit changes the list of streams and tells what it did. `set` is the stream that the caller gives, if any.
Json change_streams(LiveConnectors& live, const Caller& caller, std::string_view name, std::string_view set,
                    std::stop_token cancel, const std::function<std::string_view(Streams& streams)>& edit) {
    // The right is checked before the lock is taken, so a person without it does not hold up
    // others.
    require_right(caller.person, "schema");
    Change change(live, caller, name, std::move(cancel));
    const auto connector = load_connector(caller.store, name);
    // Must precede the edit, whose errors tell whether a stream of a given name exists.
    require_connector_whole(change.sight(), connector);
    auto streams = connector.spec.streams;
    // The edit works on a copy, so `connector.spec` still serves as the earlier version below. The
    // result is only a view, so the edit must return text that outlives it, such as a literal.
    const auto action = edit(streams);

    const auto stored = change.store(connector.spec, with_streams(connector.spec, streams), connector.description, set);
    const auto version = stored.connector.version;
    // Adding and removing are both recorded under this action; the last word tells them apart, as
    // in `shop v5 removed`.
    record_audit(caller.store, caller.person.email, "connector_stream_set", "ok",
                 fmt::format("{} v{} {}", name, version, action));
    Json answer = {{"connector", name},
                   {"version", version},
                   {"action", action},
                   {"streams", stream_names(stored.connector.spec)},
                   {"next", fmt::format("the dry run of this version starts again: {}", kTryIt)}};
    tell_paused_schedules(stored, answer);
    return answer;
}

}  // namespace

Json connector_define(LiveConnectors& live, const Caller& caller, std::string_view name, const Json& spec,
                      std::string_view description, std::stop_token cancel, std::optional<std::int64_t> replaces) {
    require_right(caller.person, "schema");
    if (!is_connector_name(name))
        throw Error("connector name: a-z, 0-9, _ ; starts with a letter; 41 characters at most");
    Change change(live, caller, name, std::move(cancel));
    // A name without a stored version goes on as an empty `Connector`, so creating and replacing
    // take the same path.
    const auto before = find_connector(*store_reader(caller.store), name).value_or(Connector());
    require_connector_whole(change.sight(), before);
    // Compared under the lock, so the answer still holds at the saving: a caller who started from
    // version 4 goes on if 4 is stored, and is refused if 5 has come in between.
    if (replaces && before.version != *replaces)
        throw Error(fmt::format("the connector '{}' changed meanwhile: try again", name));

    const auto stored = change.store(before.spec, spec, description);
    record_audit(caller.store, caller.person.email, "connector_define", "ok",
                 fmt::format("{} v{}", name, stored.connector.version));
    // Lanes of the default connection go when the connector is new or its secrets were removed;
    // other changes leave them open.
    if (before.spec.is_null() || stored.secrets_forgotten)
        live.lanes.forget({caller.store.workspace(), std::string(name), kDefaultConnection});
    save_shared_session_of(live, caller, stored.connector);
    // Read after the saving, which may itself have removed secrets, so the list fits the new
    // version.
    const auto missing = missing_in_default_connection(*store_reader(caller.store), stored.connector);
    Json answer = {{"connector", name},
                   {"version", stored.connector.version},
                   {"secrets_missing", missing},
                   {"tables", stored.tables},
                   {"tables_released", stored.tables_released},
                   {"next", next_step(stored, persons_step(live.tokens, caller.store, stored.connector, missing))}};
    tell_paused_schedules(stored, answer);
    return answer;
}

Json connector_stream_set(LiveConnectors& live, const Caller& caller, std::string_view connector, const Json& stream,
                          std::stop_token cancel) {
    const auto name = JsonView(stream).text("name");
    return change_streams(live, caller, connector, name, std::move(cancel), [&](Streams& streams) -> std::string_view {
        if (stream.is_null())
            throw Error("`stream` (the stream to add or replace) or `remove` (a stream name) is required");
        auto given = read_stream(connector, stream);
        // A replaced stream keeps its place: with `orders, items` stored, a given `items` stays
        // second, while `refunds` becomes third.
        const auto same = std::ranges::find(streams, given.name, &StreamSpec::name);
        if (same == streams.end()) {
            streams.push_back(std::move(given));
            return "added";
        }
        *same = std::move(given);
        return "replaced";
    });
}

Json connector_stream_remove(LiveConnectors& live, const Caller& caller, std::string_view connector,
                             std::string_view stream, std::stop_token cancel) {
    // No stream is named as given, so the person answers alone for no code here.
    return change_streams(live, caller, connector, {}, std::move(cancel), [&](Streams& streams) -> std::string_view {
        const auto named = std::ranges::find(streams, stream, &StreamSpec::name);
        if (named == streams.end()) throw Error(fmt::format("unknown stream '{}'", stream));
        // Checked after the name, so a wrong name on a connector with one stream is told as
        // unknown.
        if (streams.size() == 1)
            throw Error(
                "a connector keeps at least one stream: `connector_detach` takes the whole connector out of service");
        streams.erase(named);
        return "removed";
    });
}

}  // namespace tavro
