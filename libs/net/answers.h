/*
 * Builds whole responses from a status and a body, with the content type that fits the body; a
 * bare status gets neither headers nor body.
 */
#pragma once

#include "base/json.h"
#include "net/http.h"

namespace tavro::net {

inline Response status_only(int status) { return {.status = status}; }

inline Response plain_text(int status, std::string text) {
    return {.status = status, .headers = {{"content-type", "text/plain; charset=utf-8"}}, .body = std::move(text)};
}

inline Response json_answer(const Json& value, int status = 200) {
    return {.status = status, .headers = {{"content-type", "application/json"}}, .body = json_text(value)};
}

}  // namespace tavro::net
