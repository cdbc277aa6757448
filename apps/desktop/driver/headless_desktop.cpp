#include "driver/headless_desktop.h"

#include <iostream>

#include "app/app.h"
#include "net/server.h"

namespace tavro::desktop {

HeadlessDesktop::HeadlessDesktop(char** arguments) : arguments_(arguments) {}

void HeadlessDesktop::run(App& app) {
    Thread([this, &app] {
        stop_signals_.wait();
        app.quit();
    }).detach();
    app.setup();
    {
        BlockingPool pool;
        const net::Server server({}, pool, [&](const net::Request&) {
            return net::Plan{.handle = [&](const net::Request& request) { return answer(app, request); }};
        });
        std::cout << "http://127.0.0.1:" << server.port() << std::endl;
        exited_.acquire();
        // The HTTP server's end waits for its open requests, which the stop lets go.
        app.stop();
    }
    if (restarting_) restart_program(app.config, arguments_);
}

void HeadlessDesktop::show(std::vector<TrayEntry> entries, Handlers handlers) {
    entries_ = std::move(entries);
    handlers_ = std::move(handlers);
}

void HeadlessDesktop::set_entry(const std::string& id, const std::string& text, bool enabled) {
    for (auto& entry : entries_) {
        if (entry.id != id) continue;
        entry.text = text;
        entry.enabled = enabled;
    }
}

Json HeadlessDesktop::tray_json() const {
    auto items = Json::array();
    for (const auto& entry : entries_)
        items.push_back({{"id", entry.id}, {"text", entry.text}, {"enabled", entry.enabled}});
    return {{"items", items}, {"title", mark_}, {"opened", opened_}};
}

void HeadlessDesktop::choose(const std::string& id) {
    if (id == "open") handlers_.on_tray_click();
    for (const auto& entry : entries_)
        if (entry.id == id && entry.enabled) handlers_.on_tray_menu(id);
}

}  // namespace tavro::desktop
