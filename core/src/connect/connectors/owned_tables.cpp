/*
 * Moves stream tables between their states: absent, plain, sealed to a stream, or archived. The
 * owner's text in the catalog decides what may happen next. ensure_connector_tables goes forward
 * through ensure_table, which creates, adopts, keeps or re-attaches a table;
 * release_dropped_streams goes back through release_table, which drops, archives or frees it.
 * check_one_owner_per_table only reads and refuses. New, adopted and dropped tables make the
 * stream forget its past, while a re-attached one keeps its progress unless a type change resets
 * it.
 */
#include "connectors/owned_tables.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "base/text.h"
#include "catalog/ownership.h"
#include "catalog/stream_tables.h"
#include "catalog/visible.h"
#include "connections/schedules.h"
#include "connections/stream_progress.h"
#include "db/sql.h"
#include "definitions/connector.h"
#include "definitions/placeholder_stream.h"
#include "defs/drops.h"
#include "outbox/bindings.h"
#include "outbox/resolutions.h"
#include "outbox/rows.h"
#include "seal/seal_guard.h"
#include "store/dependencies.h"

namespace tavro {

namespace {

// These prefixes sort owners into kinds, and the messages cut them off: 'detached:x' is shown as
// 'x'.
constexpr std::string_view kRecipeOwner = "import:", kArchiveOwner = "detached:";
constexpr std::string_view kPurge = "the purge of its table";
constexpr std::string_view kCombineHint =
    "one owner per table. Name another table; to combine tools, build a master view over both.";

[[noreturn]] void refuse_other_owner(const StreamSpec& stream, std::string_view owner) {
    if (owner.starts_with(kArchiveOwner)) {
        throw Error(
            fmt::format("stream {}: '{}' is the read-only archive of the detached tool {}: re-attach that tool (same "
                        "connector and stream), or name another table",
                        stream.name, stream.target_table, owner.substr(kArchiveOwner.size())));
    }
    throw Error(fmt::format("stream {}: '{}' already belongs to {}: {}", stream.name, stream.target_table, owner,
                            kCombineHint));
}

// A stored column keeps its type, on which rows, views and policies rest. `before` is the stream in the definition that
// is replaced: where that differs from the table already, an earlier build accepted it, or the table is older.
//
// A type that followed from a remote tool's values may have left behind the definition. Once `types` names another one,
// the next run reads everything anew, and the column takes that type with the first records.
void take_types(db::Connection& db, const StreamSpec& stream, const StreamSpec* before) {
    const auto& table = stream.target_table;
    // True when the replaced stream filled this same table and already gave the column the type
    // that it has now. Then a difference from the table is not new and must not block the save.
    const auto was_accepted = [&](const std::string& column) {
        return before && before->target_table == table && contains(before->mapping, column) &&
               before->type_of(column) == stream.type_of(column);
    };
    std::vector<std::string> declared;
    for (auto& row : db.query("SELECT name, type, role FROM _tavro_columns WHERE table_name=?", table)) {
        const auto column = row.text(0), type = row.text(1);
        // Columns that the stream does not map are left alone, whatever their type.
        if (!contains(stream.mapping, column) || stream.type_of(column) == type) continue;
        if (row.view(2) == kLearnedColumn || row.view(2) == kDeclaredColumn) {
            const bool is_named = stream.types.contains(column);
            // Say a learned column `amount` is stored as text, and the new definition is the first
            // to name a type for it: it counts as declared. Saving the same definition again finds
            // the type accepted before, so the progress is not thrown away a second time. Without
            // a replaced stream nothing is declared.
            if (before && is_named && !(before->types.contains(column) && was_accepted(column)))
                declared.push_back(column);
            // Learned and declared columns end here in either case, so the refusal below concerns
            // only columns with another role.
            continue;
        }
        if (was_accepted(column)) continue;
        throw Error(fmt::format(
            "stream {}: the column '{}' of '{}' is of the type {}, and a stored column keeps its type. Map the field "
            "to a new column, or detach and purge the table (`connector_detach`) and define the stream again.",
            stream.name, column, table, type));
    }
    // Runs after the loop, which reads the same catalog table. A refusal for a later column thus
    // comes before the first role is changed.
    for (const auto& column : declared)
        db.run("UPDATE _tavro_columns SET role=? WHERE table_name=? AND name=?", kDeclaredColumn, table, column);
    if (!declared.empty()) forget_stream_progress(db, stream);
}

// A detach also seals a plain table, without giving it the key by which a run finds the rows of a sealed one. Such a
// table comes back as the plain table that it was.
void restore_archive(db::Connection& db, const Sight& sight, const StreamSpec& stream) {
    const auto& table = stream.target_table;
    // Tells a table with a stream's shape from a plain one that the detach merely sealed. Only the
    // first is sealed to its stream again.
    const bool sealed = stream_table_exists(db, table);
    set_table_owner(db, sight, table, stream.owner(), sealed ? Seal::owner : Seal::none);
    if (!sealed) return;
    // Without a replaced stream no difference counts as accepted: a column of fixed type that no
    // longer matches refuses the re-attach.
    take_types(db, stream, nullptr);
    stream_table_extend(db, stream);
}

// Tells what it did.
std::string_view ensure_table(db::Connection& db, const Sight& sight, const StreamSpec& stream,
                              const StreamSpec* before) {
    const auto& table = stream.target_table;
    const auto found = table_ownership(db, table);
    // The name is free. Progress, readings and outbox entries may still remain from a table that
    // had it before, and none of them fits the empty new one.
    if (!found) {
        sealed_table_create(db, stream);
        forget_past(db, stream);
        forget_readings(db, stream);
        cancel_entries_of_earlier_table(db, table, kPurge);
        return "created (sealed)";
    }
    if (found->kind != "table") throw Error(fmt::format("stream {}: '{}' is a view, not a table", stream.name, table));
    // A plain table is adopted as it is: the owner is recorded, but neither seal nor columns are
    // added.
    if (!found->owner) {
        set_table_owner(db, sight, table, stream.owner(), Seal::none);
        forget_past(db, stream);
        cancel_entries_of_earlier_table(db, table, kPurge);
        return "owner recorded (plain legacy table: `table_seal` to seal it)";
    }
    if (found->owner == stream.owner()) {
        // The types are checked before the table is extended, so a refused definition adds no
        // column.
        take_types(db, stream, before);
        if (found->sealed) stream_table_extend(db, stream);
        return "unchanged";
    }
    // Only the archive of this very stream passes. An archive of another stream is refused like
    // any other foreign owner.
    if (found->owner != stream.archive_owner()) refuse_other_owner(stream, *found->owner);
    restore_archive(db, sight, stream);
    return "re-attached (archive restored, writable by the stream again)";
}

// Nobody has built on the table, and it is empty. One that a person had made under this name may hold rows.
bool is_unused(db::Connection& db, const std::string& table) {
    // Views may rest on the active view instead of the table, so both are asked. EXISTS gives 0 or
    // 1, so the count need not go through all rows.
    return dependents_of(db, {table, active_view(table)}).empty() &&
           db.count(fmt::format("SELECT EXISTS(SELECT 1 FROM {})", sql::ident(table))) == 0;
}

// Tells what became of the table; nothing when it is not the stream's.
std::optional<std::string_view> release_table(db::Connection& db, const Sight& sight, const StreamSpec& stream) {
    // An owner other than this stream, an archive included, means there is nothing to release.
    // That makes a second release harmless.
    const auto found = table_ownership(db, stream.target_table);
    if (!found || found->owner != stream.owner()) return std::nullopt;
    if (is_placeholder(stream) && is_unused(db, stream.target_table)) {
        // Must precede the drop.
        refuse_deciding_table(sight, stream.target_table);
        drop_table(db, stream.target_table);
        return "dropped (nothing ever filled it)";
    }
    if (found->sealed) {
        archive_stream_table(db, sight, stream);
        return "kept as a read-only archive (detached)";
    }
    set_table_owner(db, sight, stream.target_table, std::nullopt, Seal::none);
    return "owner cleared (plain table)";
}

}  // namespace

void forget_past(db::Connection& db, const StreamSpec& stream) {
    forget_stream_progress(db, stream);
    forget_last_status(db, stream.connector, stream.name);
    forget_dry_run(db, {stream.connector, stream.name});
}

void check_one_owner_per_table(db::Connection& db, std::span<const StreamSpec> streams) {
    std::map<std::string_view, const StreamSpec*> by_table;
    for (const auto& stream : streams) {
        // emplace keeps the first stream of a table and reports the second, so the message can
        // name both. The map's keys and pointers refer to the caller's span.
        const auto [earlier, first] = by_table.emplace(stream.target_table, &stream);
        if (first) continue;
        throw Error(
            fmt::format("streams {} and {} both name the table '{}': one owner per table. Give each stream its own "
                        "table and combine them in a master view.",
                        earlier->second->name, stream.name, stream.target_table));
    }
    for (const auto& other : all_streams(db)) {
        const auto same = by_table.find(other.target_table);
        // A match within the same connector is its own stored definition, which the given streams
        // may replace.
        if (same == by_table.end() || same->second->connector == other.connector) continue;
        // Another connector still names the table, but the catalog has none: it was purged. The
        // name stays taken, since that connector could create the table again.
        if (!table_ownership(db, other.target_table)) {
            throw Error(
                fmt::format("stream {}: the name '{}' is kept for the table of {}/{}, which was purged: "
                            "`connector_detach(connector='{}', remove=true)` removes that connector and frees the name",
                            same->second->name, other.target_table, other.connector, other.name, other.connector));
        }
        throw Error(fmt::format("stream {}: the table '{}' is already filled by {}/{}: {}", same->second->name,
                                other.target_table, other.connector, other.name, kCombineHint));
    }
    // Recipes are no streams, so their tables show up only by the owner in the catalog.
    for (const auto& stream : streams) {
        const auto found = table_ownership(db, stream.target_table);
        if (!found || !found->owner || !found->owner->starts_with(kRecipeOwner)) continue;
        throw Error(fmt::format(
            "stream {}: the table '{}' belongs to the import recipe '{}': one owner per table. Name another table.",
            stream.name, stream.target_table, found->owner->substr(kRecipeOwner.size())));
    }
}

Json ensure_connector_tables(db::Connection& db, const Sight& sight, std::span<const StreamSpec> streams,
                             const std::stop_token& stop) {
    Json tables = Json::array();
    // Call this while the old definition is still stored. Once the new one is saved, each stream
    // would be compared with itself, and take_types would notice no newly named type.
    const auto stored = streams.empty() ? std::nullopt : find_connector(db, streams.front().connector);
    for (const auto& stream : streams) {
        // Throwing between two tables leaves it to the caller's transaction to undo the earlier
        // ones.
        if (stop.stop_requested()) throw Error("cancelled");
        const auto* before = stored ? find_stream(stored->spec, stream.name) : nullptr;
        const auto action = ensure_table(db, sight, stream, before);
        tables.push_back(
            {{"stream", stream.name}, {"table", stream.target_table}, {"owner", stream.owner()}, {"action", action}});
    }
    return tables;
}

Json release_dropped_streams(db::Connection& db, const Sight& sight, std::span<const StreamSpec> before,
                             std::span<const StreamSpec> after) {
    Json released = Json::array();
    for (const auto& stream : before) {
        const auto successor = std::ranges::find(after, stream.name, &StreamSpec::name);
        // A stream is kept only with both its name and its table. If `orders` moves from table `a`
        // to `b`, `a` is released; a renamed stream gives up its table too.
        if (successor != after.end() && successor->target_table == stream.target_table) continue;
        // A stream that is gone may come back with any of its archives.
        forget_past(db, stream);
        if (const auto now = release_table(db, sight, stream))
            released.push_back({{"table", stream.target_table}, {"was", stream.owner()}, {"now", *now}});
    }
    return released;
}

bool is_detached(db::Connection& db, const ConnectorSpec& spec) {
    // A table that the catalog does not know counts as out of service, like an archive. One
    // archived and one purged table make the connector detached; a single table in use is enough
    // to deny it. A definition without streams is never detached.
    return !spec.streams.empty() && std::ranges::none_of(spec.streams, [&](const StreamSpec& stream) {
        const auto table = table_ownership(db, stream.target_table);
        return table && !table->detached;
    });
}

std::string detached_sentence(std::string_view connector) {
    return fmt::format("'{}' is detached, and takes no changes until `connector_define` attaches it again", connector);
}

void archive_stream_table(db::Connection& db, const Sight& sight, const StreamSpec& stream) {
    set_table_owner(db, sight, stream.target_table, stream.archive_owner(), Seal::archive);
}

}  // namespace tavro
