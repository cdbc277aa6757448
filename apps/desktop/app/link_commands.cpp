/*
 * Opens things outside the window for the page: web addresses, a tab of the console, the log, the
 * data folder, the bridge file and a mail to support. Web addresses go through show_page, which
 * gives the browser a page on the disk and keeps it for a while; files and the mail address go
 * straight to the platform. A refused argument or a failed opening ends in an Error.
 */
#include <fmt/format.h>
#include <re2/re2.h>

#include "app/app.h"
#include "app/command.h"
#include "base/error.h"

namespace tavro::desktop {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t kMostAddressBytes = 4000;

constexpr auto kTimeToRead = std::chrono::minutes(1);

// Sends the person's browser to a web address. The page on the disk stays until the browser has surely read it, or the
// application stops.
void show_page(App& app, const std::string& address) {
    // Shared, because the waiting task below still holds the page after this function has
    // returned.
    const auto page = std::make_shared<const BrowserPage>(address);
    // The task does nothing but hold its copy of the pointer for a minute. It is posted before the
    // opener runs, so the page is kept even when the opening fails. A stop of the application ends
    // the sleep early, and so the result of the sleep does not matter.
    app.shown_pages.post([&app, page] { static_cast<void>(sleep_for(app.stopping.token(), kTimeToRead)); });
    if (!app.platform.open_page(*page)) throw Error("could not open the browser");
}

Json open_url(App& app, JsonView arguments) {
    const auto url = arguments.text("url");
    if (url.size() > kMostAddressBytes || !RE2::FullMatch(url, R"(https://[^\x00-\x20\x7f-\x9f]*)"))
        throw Error("only an https address can be opened");
    show_page(app, url);
    return nullptr;
}

// Shows a tab of the console in the workspace that the window shows. The person types the console's token there.
Json open_console(App& app, JsonView arguments) {
    const auto tab = arguments.text("tab");
    // Checked before the engine is asked, so a bad tab has no effect there. Letters alone cannot
    // add a slash or another part to the address built below.
    if (!RE2::FullMatch(tab, "[a-z]+")) throw Error("unknown tab");
    const Json shown = app.engine.local("POST", "/local/spaces/shown", members_of(arguments, {"workspace"}));
    // The port is read after the call, since the server may have stopped in between; without a
    // port there is no address to build.
    const auto port = app.engine.status().port;
    if (!port) throw Error("the engine has stopped");
    const auto place = fmt::format("{}/{}", JsonView(shown).text("space"), tab);
    show_page(app, fmt::format("http://127.0.0.1:{}/console#place={}", *port, place));
    return nullptr;
}

Json open_contact(App& app, JsonView) {
    if (!app.platform.open("mailto:" + app.config.support_address)) throw Error("could not open the browser");
    return nullptr;
}

Json open_reported(App& app, const fs::path& target, const char* usage_event) {
    const bool opened = app.platform.open_file(target);
    // Tracked before the throw, so that failures are counted too.
    app.track(usage_event, opened ? "ok" : "error");
    if (!opened) throw Error(fmt::format("Could not open {}", target.string()));
    return nullptr;
}

// The page names a word and not a path, so it cannot choose which file is opened. The data folder
// is read from the settings at each call and follows a change of them.
Json open_path(App& app, JsonView arguments) {
    const auto what = arguments.text("what");
    if (what == "log") return open_reported(app, app.engine.log_file(), "open_log");
    if (what == "data") return open_reported(app, Settings::load(app.paths).data_dir, "open_data_folder");
    throw Error("unknown folder");
}

fs::path bundle_file(const App& app) {
    if (const auto& program = app.config.program) {
        // For a program in Contents/MacOS this leads to Contents/Resources/mcpb. The error code
        // turns a missing file into a plain "no" instead of an exception.
        const auto carried = program->parent_path() / "../Resources/mcpb/Tavro.mcpb";
        if (std::error_code absent; fs::is_regular_file(carried, absent)) return carried;
        const auto packed = app.paths.root / "Tavro.mcpb";
        // Without a carried file the bundle is packed into the application's own folder, provided
        // that the configuration has a packer and that it succeeds.
        if (app.config.pack_bundle && app.config.pack_bundle(*program, packed)) return packed;
    }
    throw Error("The bridge file is not in this build (a development build must run from the repository).");
}

Json open_bridge(App& app, JsonView) {
    if (!app.platform.open_file(bundle_file(app)))
        throw Error("Could not open Tavro.mcpb. Is Claude Desktop installed?");
    return "Tavro.mcpb opened: confirm the installation in Claude Desktop.";
}

}  // namespace

// The parameter names here must match those that the handlers read from their arguments.
Commands link_commands() {
    return {
        {"open_url", {{"url", Parameter::text}}, open_url},
        {"open_console", {{"workspace", Parameter::text}, {"tab", Parameter::text}}, open_console},
        {"open_path", {{"what", Parameter::text}}, open_path},
        {"open_bridge", {}, open_bridge},
        {"open_contact", {}, open_contact},
    };
}

}  // namespace tavro::desktop
