#include "base/desktop_session.h"

#include <algorithm>

#include "base/text.h"

namespace tavro {

namespace {

// `xdg-open` tells by some of these which desktop it is on, and so which browser is the person's. The last ones are for
// Windows, when it runs this Linux, and for macOS.
constexpr std::string_view kSession[] = {
    "HOME",
    "PATH",
    "USER",
    "LOGNAME",
    "SHELL",
    "TMPDIR",
    "TZ",
    "LANG",
    "LANGUAGE",
    "BROWSER",
    "DISPLAY",
    "WAYLAND_DISPLAY",
    "XAUTHORITY",
    "ICEAUTHORITY",
    "SESSION_MANAGER",
    "XMODIFIERS",
    "PULSE_SERVER",
    "DBUS_SESSION_BUS_ADDRESS",
    "AT_SPI_BUS_ADDRESS",
    "NO_AT_BRIDGE",
    "DESKTOP",
    "DESKTOP_SESSION",
    "DESKTOP_STARTUP_ID",
    "GNOME_DESKTOP_SESSION_ID",
    "MATE_DESKTOP_SESSION_ID",
    "KDEDIRS",
    "KDEHOME",
    "WSL_DISTRO_NAME",
    "WSL_INTEROP",
    "WSLENV",
    "__CF_USER_TEXT_ENCODING",
};
constexpr std::string_view kSessionStarts[] = {"LC_",        "XDG_",  "KDE_",   "GTK_",     "GDK_", "GIO_",
                                               "GSETTINGS_", "QT_",   "IBUS_",  "XCURSOR_", "MOZ_", "FLATPAK_",
                                               "LIBGL_",     "MESA_", "LIBVA_", "VDPAU_",   "EGL_", "FONTCONFIG_"};
constexpr std::string_view kProxies[] = {"http_proxy", "https_proxy", "ftp_proxy", "socks_proxy",
                                         "all_proxy",  "no_proxy",    "auto_proxy"};

bool is_of_session(std::string_view name) {
    return std::ranges::count(kSession, name) > 0 ||
           std::ranges::any_of(kSessionStarts, [&](auto start) { return name.starts_with(start); });
}

}  // namespace

bool has_screen(const Environment& environment) {
    const auto names_one = [&](const char* variable) {
        const auto found = environment.find(variable);
        return found != environment.end() && !found->second.empty();
    };
    return names_one("DISPLAY") || names_one("WAYLAND_DISPLAY");
}

Environment session_variables(const Environment& environment) {
    Environment session;
    for (const auto& variable : environment)
        if (is_of_session(variable.first)) session.insert(variable);
    return session;
}

// Whatever is started for the person gets this environment and never our own.
// (DesktopSession.ABrowserGetsWhatItNeedsAndNothingElse)
Environment browser_environment() {
    const auto own = own_environment();
    auto environment = session_variables(own);
    for (const auto& variable : own)
        if (std::ranges::count(kProxies, ascii_lower(variable.first)) > 0) environment.insert(variable);
    // Without a screen, `xdg-open` would take a text browser that nobody sees, and report success.
    if (auto& named = environment["BROWSER"]; named.empty() && !has_screen(environment)) named = "false";
    return environment;
}

}  // namespace tavro
