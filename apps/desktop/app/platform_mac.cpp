/*
 * Carries out the platform's requests with the command-line tools of macOS: open, pbcopy, plutil
 * and sips. They run through run_tool, which waits for the tool and turns a failure to start it
 * into an absent result. An icon takes several steps: its name is read from the application's
 * property list, the file is converted into a temporary PNG, and the bytes are read before that
 * file is removed.
 */
#include <stdlib.h>

#include "app/platform.h"
#include "base/desktop_session.h"
#include "base/env.h"
#include "base/error.h"
#include "base/files.h"
#include "base/process.h"
#include "base/text.h"

namespace tavro::desktop {

namespace {

namespace fs = std::filesystem;

// Absent when the tool cannot be started.
std::optional<ProcessResult> run_tool(const std::vector<std::string>& arguments, std::string_view input = {}) try {
    return run_process(arguments, input);
} catch (const Error&) {
    return std::nullopt;
}

// True when the tool could be started and also ended with status 0.
bool succeeds(const std::vector<std::string>& arguments, std::string_view input = {}) {
    const auto result = run_tool(arguments, input);
    return result && result->status == 0;
}

// Waiting for the end is no burden here: "open" hands the target over and returns without waiting
// for the application.
bool open_target(const std::string& target) { return succeeds({"open", target}); }

bool open_page(const BrowserPage& page) { return succeeds(page.command("open", browser_environment())); }

bool open_in_browser(const fs::path& browser, const std::string& address) {
    return succeeds({"open", "-a", browser, address});
}

bool copy_text(Shell&, const std::string& text) { return succeeds({"pbcopy"}, text); }

// The system's folder comes before the person's own, so an application installed in both is taken
// from the first. Without HOME the second is left out.
std::optional<fs::path> find_installed_app(const Browser& browser) {
    std::vector<fs::path> folders = {"/Applications"};
    if (const auto home = env("HOME")) folders.push_back(fs::path(*home) / "Applications");
    std::error_code absent;
    for (const auto& folder : folders)
        if (fs::is_directory(folder / browser.bundle, absent)) return folder / browser.bundle;
    return std::nullopt;
}

std::optional<fs::path> icon_file(const fs::path& application) {
    const auto listed =
        run_tool({"plutil", "-extract", "CFBundleIconFile", "raw", "-o", "-", application / "Contents/Info.plist"});
    auto name = listed ? std::string(trim(clean_utf8(listed->output))) : "";
    // A name with a slash could lead out of the Resources folder.
    if (name.empty() || name.find('/') != std::string::npos) return std::nullopt;
    // The property list may leave the ending out: "AppIcon" becomes "AppIcon.icns".
    if (!name.ends_with(".icns")) name += ".icns";
    return application / "Contents/Resources" / name;
}

// Each conversion has a file of its own, under a name that no other user can have prepared.
std::optional<fs::path> new_image_file() {
    constexpr std::string_view kEnding = ".png";
    std::error_code unknown;
    auto name = (fs::temp_directory_path(unknown) / "tavro-icon-XXXXXX").string().append(kEnding);
    // mkstemps writes the chosen letters over the X's in the name itself, and needs the length of
    // the ending to leave ".png" alone. The descriptor is closed at once; the file stays and
    // reserves the name.
    if (unknown || !Descriptor(::mkstemps(name.data(), kEnding.size()))) return std::nullopt;
    return name;
}

std::optional<std::string> app_icon(const fs::path& application) {
    const auto icon = icon_file(application);
    // No temporary file is made without an icon, so a name in converted also means that icon has a
    // value below.
    const auto converted = icon ? new_image_file() : std::nullopt;
    if (!converted) return std::nullopt;
    const bool done = succeeds({"sips", "-s", "format", "png", "-Z", "64", *icon, "--out", *converted});
    auto image = done ? read_if_present(*converted) : std::nullopt;
    // Removed after a failed conversion too, since the empty file was there before sips ran.
    remove_if_present(*converted);
    return image;
}

}  // namespace

// Matched by position with the fields of Platform, as on Linux.
const Platform kMacPlatform = {open_target, open_page, copy_text, find_installed_app, open_in_browser, app_icon};

}  // namespace tavro::desktop
