#include "base/browser_page.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "base/crypto.h"
#include "base/desktop_session.h"
#include "base/env.h"
#include "base/error.h"
#include "base/html.h"
#include "base/text.h"

namespace tavro {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view kNameStart = "tavro-link-";
constexpr std::string_view kNameEnd = ".html";

constexpr std::string_view kDocument = R"(<!doctype html>
<meta charset="utf-8">
<meta http-equiv="refresh" content="0;url={0}">
<title>Tavro</title>
<p><a href="{0}">Go on</a></p>
)";

// A browser that is installed as a snap or a flatpak has a /tmp of its own, and reads no hidden folder of the person's.
fs::path page_folder() {
    const char* home = std::getenv("HOME");
    return home && *home ? fs::path(home) : fs::temp_directory_path();
}

bool is_abandoned(const fs::path& page) {
    const Descriptor file(::open(page.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat status;
    // A page is empty until its program has locked it.
    return file && ::flock(file.number(), LOCK_EX | LOCK_NB) == 0 && ::fstat(file.number(), &status) == 0 &&
           status.st_size > 0;
}

// The desktop entry of the browser that is set for web addresses. Absent where the desktop does not tell.
std::optional<fs::path> default_browser(const Environment& environment) try {
    // Without a screen `gio` reports no failure, and `xdg-open` does.
    if (!has_screen(environment)) return std::nullopt;
    if (!find_on_path("xdg-mime") || !find_on_path("gio")) return std::nullopt;
    Child query({.arguments = {"xdg-mime", "query", "default", "x-scheme-handler/https"},
                 .environment = environment,
                 .pipe_output = true});
    const auto answer = query.exchange({});
    const auto name = trim(answer);
    if (name.empty()) return std::nullopt;
    for (const auto& folder : shared_data_folders()) {
        std::error_code missing;
        if (auto entry = folder / "applications" / name; fs::is_regular_file(entry, missing)) return entry;
    }
    return std::nullopt;
} catch (const Error&) {
    return std::nullopt;
}

}  // namespace

BrowserPage::BrowserPage(std::string_view address)
    : address_(address),
      path_(page_folder() / fmt::format("{}{}{}", kNameStart, random_hex(6), kNameEnd)),
      file_(::open(path_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, kOwnerOnly)) {
    const auto document = fmt::format(kDocument, html_escape(address));
    if (file_) ::flock(file_.number(), LOCK_EX);
    if (file_ && ::write(file_.number(), document.data(), document.size()) == std::ssize(document)) return;
    const int error = errno;
    if (file_) ::unlink(path_.c_str());
    throw Error(
        fmt::format("cannot write {}, from which the browser is sent on: {}", path_.string(), std::strerror(error)));
}

void BrowserPage::remove() const { ::unlink(path_.c_str()); }

// `xdg-open` chooses a program by the kind of file, and many people have set an editor for pages. So the browser itself
// is started where the desktop tells which one it is.
std::vector<std::string> BrowserPage::command(const std::string& opener, const Environment& environment) const {
    if (fs::path(opener).filename() == "xdg-open")
        if (const auto browser = default_browser(environment)) return {"gio", "launch", *browser, path_};
    return {opener, path_};
}

void BrowserPage::remove_abandoned() {
    std::error_code error;
    for (fs::directory_iterator entry(page_folder(), error), end; !error && entry != end; entry.increment(error)) {
        const auto name = entry->path().filename().string();
        if (name.starts_with(kNameStart) && name.ends_with(kNameEnd) && is_abandoned(entry->path()))
            ::unlink(entry->path().c_str());
    }
}

}  // namespace tavro
