/*
 * Answers with a PNG compiled into the program, found by its path among the embedded icons, so no
 * file is read from the disk at run time; the body is a copy.
 */
#include "api/server_icon.h"

#include <algorithm>

#include "embedded/icon_files.h"

namespace tavro::api {

Answer server_icon(RouteCall&) {
    constexpr std::string_view kFile = "apps/desktop/ui/icons/icon-512.png";
    const auto* const icon =
        std::ranges::find(embedded::icon_files, kFile, [](const auto& file) { return file.first; });
    return net::Response{.headers = {{"content-type", "image/png"}}, .body = std::string(icon->second)};
}

}  // namespace tavro::api
