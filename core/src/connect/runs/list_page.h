#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "sandbox/run.h"

namespace tavro {

// Which part of which list a request asked for. Two requests ask for parts of one list when they differ in nothing but
// a page number or an offset. A list that is read by a service's own cursor, or from a time on, is a new one with each
// request: whatever moves in it, the next part begins where the last one ended.
struct ListPage {
    std::size_t list, position;         // as hashes
    std::optional<std::int64_t> total;  // how many records the whole list has, as the answer says

    // `answer` is what the service wrote, and `total` what a header of it says.
    static ListPage of(const sandbox::HttpRequest& request, std::string_view answer,
                       std::optional<std::int64_t> total = {});
};

}  // namespace tavro
