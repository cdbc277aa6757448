#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tavro {

// The first phone number of a text as "+33612345678", by which the same one is found however people write it. One that
// does not name its country gets the code given. None for what is no whole number of its country.
std::optional<std::string> international_phone_number(std::string_view text, std::string_view country_code);

}  // namespace tavro
