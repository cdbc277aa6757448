#pragma once

#include <algorithm>
#include <optional>
#include <string_view>

#include "net/http.h"

// What is read from the head of a message that somebody else sent.
namespace tavro::net {

inline bool is_success(const Response& answer) { return answer.status / 100 == 2; }

// The header's first value; absent also when it holds a byte that is neither visible ASCII nor a tab.
inline std::optional<std::string_view> visible_header(const Headers& headers, std::string_view name) {
    const auto value = headers.find(name);
    const auto visible = [](char c) { return (c >= ' ' && c <= '~') || c == '\t'; };
    return value && std::ranges::all_of(*value, visible) ? value : std::nullopt;
}

}  // namespace tavro::net
