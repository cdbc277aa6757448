/*
 * Finds a file of the page among those embedded in the program and pairs its bytes with a content
 * type chosen by its ending. The result holds views and no copies.
 */
#include "app/page_files.h"

#include <string>

#include "embedded/page_files.h"

namespace tavro::desktop {

namespace {

// Searched in this order: for a path that both folders have, the first one wins.
constexpr std::string_view kFolders[] = {"apps/desktop/ui", "packages/ui"};

constexpr std::pair<std::string_view, std::string_view> kContentTypes[] = {
    {".html", "text/html; charset=utf-8"},
    {".js", "text/javascript; charset=utf-8"},
    {".css", "text/css; charset=utf-8"},
    {".json", "application/json"},
    {".webmanifest", "application/manifest+json"},
    {".svg", "image/svg+xml"},
    {".png", "image/png"},
};

std::string_view content_type(std::string_view path) {
    for (const auto& [ending, type] : kContentTypes)
        if (path.ends_with(ending)) return type;
    return "application/octet-stream";
}

}  // namespace

std::optional<PageFile> find_page_file(std::string_view path) {
    for (const auto folder : kFolders) {
        // "/app.js" becomes "apps/desktop/ui/app.js", then "packages/ui/app.js". Names are
        // compared as plain text, so ".." in a path is not resolved.
        const auto wanted = std::string(folder).append(path);
        for (const auto& [name, bytes] : embedded::page_files)
            if (name == wanted) return PageFile{content_type(path), bytes};
    }
    return std::nullopt;
}

}  // namespace tavro::desktop
