#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace tavro {

// The known name that somebody probably meant who wrote this unknown one: `ratelimit` for `rate_limit`, `headers` for
// `client_headers`. Of a dotted name the last part counts, so that "schedule.every_minutes" is found by
// `every_minutes`.
std::optional<std::string> name_meant(std::string_view written, std::span<const std::string> known);

}  // namespace tavro
