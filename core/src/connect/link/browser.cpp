#include "link/browser.h"

#include <filesystem>
#include <future>

#include "base/desktop_session.h"
#include "base/error.h"

namespace tavro {

namespace {

std::optional<std::string> start_opener(const std::vector<std::string>& command,
                                        const std::function<void(int status)>& ended) {
    try {
        start_detached(command, browser_environment(), ended);
        return std::nullopt;
    } catch (const Error& error) {
        return error.what();
    }
}

}  // namespace

std::optional<std::string> OpenCommand::start(const std::vector<std::string>& arguments) const {
    std::vector<std::string> command = {program};
    command.insert(command.end(), arguments.begin(), arguments.end());
    return start_opener(command, [](int) {});
}

bool OpenCommand::show_folder(const std::string& folder) const {
    // The option is that of macOS, where the Finder then shows the folder among its neighbours.
    std::vector<std::string> command = {program, "-R", folder};
    if (std::filesystem::path(program).filename() == "xdg-open") command = {program, folder};
    const auto status = std::make_shared<std::promise<int>>();
    auto ended = status->get_future();
    if (start_opener(command, [status](int code) { status->set_value(code); })) return false;
    return ended.wait_for(kTimeToOpen) == std::future_status::timeout || ended.get() == 0;
}

void OpenCommand::show(const BrowserPage& page, const LeftToPerson& left) const {
    const auto ended = [left, address = page.address()](int status) { left(status == 0 ? "" : address); };
    if (start_opener(page.command(program, browser_environment()), ended)) left(page.address());
}

}  // namespace tavro
