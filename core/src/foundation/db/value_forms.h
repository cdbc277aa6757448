#pragma once

#include <optional>
#include <string>

#include "db/connection.h"

namespace tavro::db {

// A text as it is, and a number in decimal without an exponent. Absent for NULL and for a blob.
std::optional<std::string> text_of(const Value& value);

// Texts and numbers as they are. A blob and an infinite number, which JSON cannot hold, become null.
Json json_of(const Value& value);

}  // namespace tavro::db
