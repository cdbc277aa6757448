#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "catalog/connector_spec.h"
#include "transforms/builtin_packs.h"

namespace tavro {

// A column that a connector's stream rewrites before it stores a value: the clear one never reaches the table.
struct StreamTransform {
    std::string column;
    FoundTransform found;
    std::vector<std::int64_t> arguments;
};

// The member `transform` of a stream's definition: {column: "<pack>.<transform>"}, or {"name": .., "args": [..]} in
// place of the name. Refuses a transform that does not exist or lacks the "fetch" hook, and whatever would keep the
// clear value after all or lose a row's identity. Whether a person granted the hook is asked when the stream runs.
std::vector<StreamTransform> validate_stream_transforms(const StreamSpec& stream);

// Whether the stream stores values that only this workspace computes so, such as pseudonyms. The definition need not
// have been validated.
bool stores_keyed_values(const StreamSpec& stream);

}  // namespace tavro
