/*
 * Checks which environment variables reach a browser started by the program: those of the desktop
 * session pass, unknown ones do not. The choice is tested first on a given map, then on the real
 * environment of the process.
 */
#include "base/desktop_session.h"

#include <gmock/gmock.h>

#include "support/variable.h"

namespace tavro {
namespace {

using test::Variable;

TEST(DesktopSession, ABrowserGetsWhatItNeedsAndNothingElse) {
    const Environment session = {{"HOME", "/home/ana"},
                                 {"LC_ALL", "C.UTF-8"},
                                 {"WAYLAND_DISPLAY", "wayland-0"},
                                 {"DBUS_SESSION_BUS_ADDRESS", "unix:path=/run/user/1000/bus"},
                                 {"XDG_CURRENT_DESKTOP", "KDE"},
                                 {"KDE_SESSION_VERSION", "6"}};
    auto all = session;
    // None of these may pass, not even the name that nobody has listed as secret: what is unknown
    // is left out.
    all.insert({{"TAVRO_MASTER_KEY", "k"}, {"CORE_SERVICE_TOKEN", "t"}, {"A_NEW_SECRET", "s"}, {"https_proxy", "p"}});
    EXPECT_EQ(session_variables(all), session);

    // The proxy is dropped by `session_variables` above, but `browser_environment` has to hand on
    // HTTPS_PROXY.
    const Variable secret("A_NEW_SECRET", "s"), proxy("HTTPS_PROXY", "http://proxy:8080"), screen("DISPLAY", ":7");
    const auto given = browser_environment();
    EXPECT_FALSE(given.contains("A_NEW_SECRET"));
    EXPECT_EQ(given.at("HTTPS_PROXY"), "http://proxy:8080");
    EXPECT_EQ(given.at("DISPLAY"), ":7");
}

}  // namespace
}  // namespace tavro
