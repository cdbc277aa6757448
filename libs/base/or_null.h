#pragma once

#include <optional>

#include "base/json.h"

namespace tavro {

// The value as JSON; null when it is absent.
template <typename Value>
Json or_null(const std::optional<Value>& value) {
    return value ? Json(*value) : Json();
}

}  // namespace tavro
