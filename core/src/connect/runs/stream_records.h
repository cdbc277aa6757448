#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "runs/arrivals.h"

// The values that a provider's record gets in the system columns of its stream's table.
namespace tavro {

// The `_source_id` of the row: its key, or the JSON list of the key's values where they are several.
std::string record_id(const StreamSpec& stream, const Json& row);

// What the provider's mark of a deleted record says, which is a flag or a time of its own: null while the record is
// there, else the time of its deletion. A flag tells no time, so that is `now`. Any other word, such as "off" or
// "archived", leaves it there.
Json deletion_time(const Json& mark, const std::string& now);

// The row that a run writes: the mapped one, which must hold the key, with its system values.
Json map_stream_record(const StreamRun& run, Json mapped, const std::optional<Json>& raw);

// How an update of such a row sets a column that is no key; `value` is the SQL of the new one. A provider that only
// flags its deleted records gives no time: the first run that saw the flag gives it, and later ones keep it. So they do
// with the time since which the record counts as deleted here.
std::string stream_column_update(const StreamRun& run, std::string_view column, std::string_view value);

}  // namespace tavro
