#pragma once

#include <optional>
#include <string_view>

namespace tavro::desktop {

struct PageFile {
    std::string_view content_type;
    std::string_view bytes;
};

// A file of the window's page, which is compiled into the program. The path is that of its address, such as "/app.js".
// The page's own folder and the shared one, packages/ui, both lie at the root.
std::optional<PageFile> find_page_file(std::string_view path);

}  // namespace tavro::desktop
