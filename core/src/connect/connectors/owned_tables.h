#pragma once

#include <span>
#include <stop_token>

#include "base/json.h"
#include "catalog/connector_spec.h"
#include "db/connection.h"
#include "policy/sight.h"

// Every table that a stream fills has one owner: that stream. The streams given here are those of one connector, and
// whatever writes runs in the caller's transaction. Each of them refuses what set_table_owner does.
namespace tavro {

// Refuses a table that two of the streams name, that another connector names, or that belongs to an import recipe.
void check_one_owner_per_table(db::Connection& db, std::span<const StreamSpec> streams);

// Gives each stream its table: a new sealed one, its own with the columns that it lacks, its archive, or a plain table
// without an owner. Answers [{stream, table, owner, action}]. Refuses between two tables once the server stops.
Json ensure_connector_tables(db::Connection& db, const Sight& sight, std::span<const StreamSpec> streams,
                             const std::stop_token& stop);

// Releases the tables of the streams that are gone or fill another table now. Answers [{table, was, now}].
Json release_dropped_streams(db::Connection& db, const Sight& sight, std::span<const StreamSpec> before,
                             std::span<const StreamSpec> after);

// For a stream that gets another table: how far it has read says nothing of that one, and how its last runs went may
// quote what is hidden from those who see it.
void forget_past(db::Connection& db, const StreamSpec& stream);

// Whether a detach has taken the connector out of service: it has streams, and none of them has a table to write.
bool is_detached(db::Connection& db, const ConnectorSpec& spec);
// Why nothing is written back through it, and what helps.
std::string detached_sentence(std::string_view connector);

// Makes the stream's table a sealed archive that nobody writes.
void archive_stream_table(db::Connection& db, const Sight& sight, const StreamSpec& stream);

}  // namespace tavro
