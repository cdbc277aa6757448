#pragma once

#include <nlohmann/json.hpp>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tavro {

// Members keep the order in which they were added: that order is part of every answer and of every hash.
using Json = nlohmann::ordered_json;

// Absent when the text is not JSON or nests deeper than 128. A member given twice keeps its last value. A whole number
// beyond 64 bits becomes a text of its digits, and the characters are whole ones as below.
std::optional<Json> parse_json(std::string_view text);

// For a JSON text from outside. Programs that cut a text in the middle of an emoji send half of it ("\ud83c"), which is
// no character: U+FFFD takes its place.
std::string with_whole_characters(std::string text);

// Compact text; bytes that are not UTF-8 become U+FFFD.
std::string json_text(const Json& value);

// A text as it is, without quotes; any other value as its JSON text.
std::string bare_text(const Json& value);

// The value as JSON; null when it is absent.
template <typename Value>
Json or_null(const std::optional<Value>& value) {
    return value ? Json(*value) : Json();
}

// The value when it is a text, else the empty text.
std::string text_or_empty(const Json& value);

// The member of that name; null when there is none, or no object to have it.
const Json& member(const Json& value, std::string_view name);

// Absent unless the value is an array that holds nothing but texts.
std::optional<std::vector<std::string>> text_list(const Json& value);

// A stored list of texts. Anything else (damaged, missing) reads as an empty list.
std::vector<std::string> stored_text_list(std::string_view text);

std::string text_list_json(std::span<const std::string> texts);

}  // namespace tavro
