#pragma once

#include <functional>
#include <string>

namespace tavro::desktop {

class App;

// What the application needs of a desktop: an event loop and one window. `post` may be called from any thread; all
// other functions belong to the main thread.
class Shell {
  public:
    virtual ~Shell() = default;

    // Runs the event loop until `exit`. It calls `App::setup` once when the loop is ready, `App::invoke` for the page's
    // commands, and `App::quit` on SIGTERM and SIGINT.
    virtual void run(App& app) = 0;
    // Runs the work on the main thread, in the order of the calls. Work posted after the loop has ended never runs.
    virtual void post(std::function<void()> work) = 0;

    // Shows and focuses the window, and builds it first when there is none.
    virtual void open_window() = 0;
    // False when the text did not reach the clipboard.
    virtual bool copy_text(const std::string& text) = 0;

    // Makes `run` return.
    virtual void exit() = 0;
    // Replaces this process by a new run of the program. The caller has stopped the application.
    virtual void restart() = 0;
};

}  // namespace tavro::desktop
