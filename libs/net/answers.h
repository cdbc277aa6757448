#pragma once

#include "net/http.h"

namespace tavro::net {

inline Response status_only(int status) { return {.status = status}; }

inline Response plain_text(int status, std::string text) {
    return {.status = status, .headers = {{"content-type", "text/plain; charset=utf-8"}}, .body = std::move(text)};
}

}  // namespace tavro::net
