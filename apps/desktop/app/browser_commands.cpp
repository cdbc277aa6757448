/*
 * Serves the window's commands about browsers. The list comes from the App's InstalledBrowsers,
 * while preparing the companion, showing a workspace and fetching a site's icon go through the
 * server's local API. The table at the end ties each name to its body, and the dispatcher has
 * checked the declared arguments before a body runs.
 */
#include <re2/re2.h>

#include "app/app.h"
#include "app/command.h"
#include "base/error.h"

namespace tavro::desktop {

namespace {

Json browsers(App& app, JsonView) { return app.browsers.list(); }

// Only the person can load an unpacked extension. This puts its folder and the browser's page in front of them.
Json connect_browser(App& app, JsonView arguments) {
    const Browser& browser = browser_by_id(arguments.text("id"));
    const auto place = app.platform.find_browser(browser);
    if (!place) throw Error("that browser is not installed");

    // The answer decides the rest: when the companion is already connected, the command ends
    // without touching the clipboard or opening anything.
    const Json companion = app.engine.local("POST", "/local/companion", Json{{"action", "prepare"}});
    if (JsonView(companion).flag("connected")) {
        app.track("browser_setup", "connected");
        return {{"connected", true}, {"browser", browser.name}};
    }
    const auto folder = JsonView(companion).maybe_text("folder");
    if (!folder)
        throw Error("The extension files are not in this build (a development build must run from the repository).");

    // Each step is tried whatever the one before gave, and the window gets all three results. Only
    // the opened page decides the tracked outcome.
    const bool copied = app.platform.copy_text(app.shell, *folder);
    const bool shown = app.platform.open_file(*folder);
    const bool opened = app.platform.open_in_browser(*place, browser.extensions_page);
    app.track("browser_setup", opened ? "ok" : "error");
    return {{"connected", false}, {"browser", browser.name}, {"folder", *folder},
            {"copied", copied},   {"shown", shown},          {"opened", opened}};
}

// What the companion shares goes to the workspace that the window shows.
Json show_workspace(App& app, JsonView arguments) {
    return app.engine.local("POST", "/local/spaces/shown", members_of(arguments, {"workspace"}));
}

Json favicon(App& app, JsonView arguments) {
    const auto host = arguments.text("host");
    // The host becomes part of the query, so the whole text must match: a `&` or a space is
    // refused, while the empty text passes.
    if (!RE2::FullMatch(host, "[A-Za-z0-9.-]{0,100}")) throw Error("bad host");
    return app.engine.local("GET", "/local/favicon?host=" + host);
}

}  // namespace

Commands browser_commands() {
    return {
        {"browsers", {}, browsers},
        {"connect_browser", {{"id", Parameter::text}}, connect_browser},
        {"show_workspace", {{"workspace", Parameter::text}}, show_workspace},
        {"favicon", {{"host", Parameter::text}}, favicon},
    };
}

}  // namespace tavro::desktop
