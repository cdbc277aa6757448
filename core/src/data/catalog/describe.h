#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"
#include "store/people.h"
#include "store/store.h"

// What an agent may work with, as it may see it. Both need `read`.
namespace tavro {

// Every table with its columns, and the person's own rights and hidden entries.
Json workspace_describe(Store& store, const Person& person);

// One table, with its row count and up to `sample` rows (at most 10).
Json table_describe(Store& store, const Person& person, const std::string& table, std::int64_t sample);

}  // namespace tavro
