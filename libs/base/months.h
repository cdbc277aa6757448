#pragma once

#include <bitset>
#include <string_view>
#include <vector>

// The names of months in the languages that ICU knows.
namespace tavro {

using Languages = std::bitset<128>;

struct NamedMonth {
    int month;  // from 1
    Languages languages;
};

// What the word means: whole or short, in any case, also without its accents. Languages may differ, as on "listopad".
const std::vector<NamedMonth>& months_named(std::string_view word);

}  // namespace tavro
