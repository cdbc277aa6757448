#pragma once

#include <cstdint>
#include <span>

#include "base/json.h"
#include "db/connection.h"
#include "runs/arrivals.h"

// Earlier releases gave scripts every number as JavaScript holds it, so that an ID beyond 2^53 was stored with other
// last digits. Its record comes with all of them now, and must not become a second row.
namespace tavro {

// The number as those releases stored it.
std::int64_t rounded_id(std::int64_t id);

// Gives the rows that such a release has stored the whole IDs of the records that the run is about to write.
void restore_rounded_ids(db::Connection& db, const StreamRun& run, std::span<const Json> rows);

}  // namespace tavro
