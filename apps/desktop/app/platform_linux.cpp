/*
 * Carries out the platform's requests with xdg-open, the browser's own program and the icon
 * folders of the desktop. The openings all go through launch, which reports a failure that shows
 * within a second and otherwise leaves the opener running. Copying text is handed to the main
 * thread through the shell, and the caller waits for the answer.
 */
#include <future>

#include "app/platform.h"
#include "app/shell.h"
#include "base/desktop_session.h"
#include "base/env.h"
#include "base/error.h"
#include "base/files.h"
#include "base/process.h"
#include "base/thread.h"

namespace tavro::desktop {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// An opener may live as long as the browser that it starts, so one that has not failed by then has opened.
constexpr auto kTimeToFail = 1s;
constexpr auto kClipboardWait = 5s;

bool launch(std::vector<std::string> arguments) try {
    const auto child = std::make_shared<Child>(
        Child::Options{.arguments = std::move(arguments), .environment = browser_environment(), .own_session = true});
    // No status after a second means that the opener still runs, which counts as success. One that
    // has ended must have ended with 0.
    if (const auto status = child->wait_for(kTimeToFail)) return *status == 0;
    // Somebody must wait for the child, or it would stay as a zombie after its end. The shared
    // pointer keeps it alive for this thread.
    Thread([child] { child->wait(); }).detach();
    return true;
} catch (const Error&) {
    return false;
}

bool open_target(const std::string& target) { return launch({"xdg-open", target}); }

bool open_page(const BrowserPage& page) { return launch(page.command("xdg-open", browser_environment())); }

bool open_in_browser(const fs::path& browser, const std::string& address) { return launch({browser, address}); }

// The clipboard's owner must stay to serve it, so the application holds the text itself.
bool copy_text(Shell& shell, const std::string& text) {
    // Shared, because the posted work may run after the caller has given up waiting.
    const auto copied = std::make_shared<std::promise<bool>>();
    auto outcome = copied->get_future();
    shell.post([&shell, text, copied] { copied->set_value(shell.copy_text(text)); });
    // On the main thread this would wait the full five seconds, as the posted work could not run
    // meanwhile. Work that is never run also ends here, as false.
    return outcome.wait_for(kClipboardWait) == std::future_status::ready && outcome.get();
}

std::optional<fs::path> find_browser(const Browser& browser) {
    return browser.program ? find_on_path(browser.program) : std::nullopt;
}

std::optional<std::string> browser_icon(const fs::path& browser) {
    const auto name = browser.filename().string() + ".png";
    // The size is the outer loop, so a 64-pixel icon in a later folder is preferred to a 48-pixel
    // one in an earlier folder.
    for (const char* size : {"64x64", "48x48"})
        for (const auto& folder : shared_data_folders())
            if (auto image = read_if_present(folder / "icons/hicolor" / size / "apps" / name)) return image;
    return std::nullopt;
}

}  // namespace

// The entries are matched by position and must keep the order of the fields in Platform.
const Platform kLinuxPlatform = {open_target, open_page, copy_text, find_browser, open_in_browser, browser_icon};

}  // namespace tavro::desktop
