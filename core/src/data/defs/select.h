#pragma once

#include <string>
#include <string_view>

#include "base/error.h"
#include "base/json.h"

// The one SELECT that each view, check and question is made of.
namespace tavro {

// The text without surrounding space and closing ";". Refuses everything but one SELECT or WITH; the label says what it
// is for, as in "a view".
std::string single_select(std::string_view text, std::string_view label);

// "SELECT <what> FROM (<select>)", also when the select ends in a comment.
std::string select_from(std::string_view what, std::string_view select);

// Runs the body and gives its result. An error of the body is thrown again with "<refusal>: " in front.
template <typename Body>
auto refusing_as(std::string_view refusal, Body&& body) {
    try {
        return body();
    } catch (const Error& error) {
        throw Error(std::string(refusal).append(": ").append(error.what()));
    }
}

// Parts of a guarded read's answer: the first row as {column: value}, empty without one; its first cell, else null.
Json first_row_object(const Json& answer);
Json first_cell(const Json& answer);

}  // namespace tavro
