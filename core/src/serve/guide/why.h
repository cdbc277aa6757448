#pragma once

#include <string_view>

// `why` is the sentence in which an agent says what a call is for. Every tool takes it; a setting makes it required.
namespace tavro {

// What `why` should hold, as agents read it in each tool's description.
std::string_view why_description(bool required);

// Refuses a required `why` of fewer than 12 or more than 300 characters, runs of white space counting as one.
void check_why(std::string_view why);

}  // namespace tavro
