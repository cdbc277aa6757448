/*
 * Brings the stored hashes of write handlers up to what write_handler_hash gives now, and keeps
 * the approvals whose handlers have stayed the same. For each binding whose hash differs, the
 * saved versions tell whether anything changed since it was looked at. If nothing did, the hashes
 * are rewritten in place; otherwise the connector's bindings are synchronised once, after the
 * loop.
 */
#include "connectors/write_approvals.h"

#include "definitions/connector.h"
#include "outbox/bindings.h"

namespace tavro {

namespace {

struct StoredBinding {
    std::string stream;
    std::string hash;
    std::string since;  // empty when nobody has looked at it yet
};

std::vector<StoredBinding> bindings_of(db::Connection& db, const std::string& connector) {
    std::vector<StoredBinding> bindings;
    // For a binding that is on, the earlier of dry run and enabling counts. SQLite's min of two
    // values is NULL when either is NULL, which ends up as the empty text.
    for (auto& row : db.query("SELECT stream, coalesce(hash,''), "
                              "coalesce(iif(state='on', min(dry_at,enabled_at), dry_at), '') "
                              "FROM _tavro_writeback WHERE connector=?",
                              connector))
        bindings.push_back({row.text(0), row.text(1), row.text(2)});
    return bindings;
}

// Whether every version since then, and the one that was in force before, gives this hash. The times are whole seconds,
// so a version of that very second may have come before the approval or after it.
bool unchanged(db::Connection& db, const std::string& connector, const StoredBinding& binding,
               const std::string& hash) {
    // Without any saved version there is no proof, so the answer is no.
    bool known = false;
    // If version 3 was saved in the very second of the approval, the strict comparison starts at
    // version 2. An empty time has nothing before it, so all versions are compared.
    for (auto& row : db.query("SELECT spec FROM _tavro_connector_versions WHERE name=?1 AND version >= coalesce("
                              "(SELECT max(version) FROM _tavro_connector_versions WHERE name=?1 AND saved_at<?2), 0)",
                              connector, binding.since)) {
        const ConnectorSpec spec(connector, parse_json(row.view(0)).value_or(nullptr));
        const auto* stream = find_stream(spec, binding.stream);
        if (!stream || write_handler_hash(spec, *stream) != hash) return false;
        known = true;
    }
    return known;
}

void renew_approvals_of(db::Connection& db, const std::string& connector, const ConnectorSpec& spec) {
    bool changed = false;
    for (const auto& binding : bindings_of(db, connector)) {
        const auto* stream = find_stream(spec, binding.stream);
        // A stream that the definition no longer has keeps its hash and is passed over.
        const auto hash = stream ? write_handler_hash(spec, *stream) : binding.hash;
        if (hash == binding.hash) continue;
        if (!unchanged(db, connector, binding, hash)) {
            changed = true;
            continue;
        }
        // The right-hand sides all see the old row, so `hash` in the comparisons is still the old
        // hash although it is set first.
        db.run(
            "UPDATE _tavro_writeback SET hash=?1, approved_hash=iif(approved_hash=hash, ?1, approved_hash), "
            "dry_report=iif(dry_hash=hash, json_set(dry_report, '$.hash', ?1), dry_report), "
            "dry_hash=iif(dry_hash=hash, ?1, dry_hash) WHERE connector=?2 AND stream=?3",
            hash, connector, binding.stream);
    }
    if (changed) sync_writeback_bindings(db, connector, spec);
}

}  // namespace

void renew_write_approvals(db::Connection& db) {
    for (const auto& name : db.texts("SELECT DISTINCT connector FROM _tavro_writeback"))
        if (const auto connector = find_connector(db, name); connector && !connector->spec.is_null())
            renew_approvals_of(db, name, connector->spec);
}

}  // namespace tavro
