#include "driver/routes.h"

#include "app/app.h"
#include "app/page_files.h"
#include "driver/headless_desktop.h"
#include "embedded/invoke_script.h"

namespace tavro::desktop {

namespace {

constexpr const char* kPolicy = "default-src 'self'; connect-src 'self'; img-src 'self' data:";
constexpr std::string_view kInvokeRoute = "/invoke/";
constexpr std::string_view kTrayRoute = "/tray/";

// A response that another thread gives. That thread may come after the request has gone, so the two share it.
class Awaited {
  public:
    void give(net::Response response) {
        const std::lock_guard lock(mutex_);
        response_ = std::move(response);
        given_.notify_one();
    }

    net::Response take(const std::stop_token& stopping) {
        std::unique_lock lock(mutex_);
        if (!given_.wait(lock, stopping, [&] { return response_.has_value(); })) return {.status = 503};
        return std::move(*response_);
    }

  private:
    std::mutex mutex_;
    std::condition_variable_any given_;
    std::optional<net::Response> response_;
};

net::Response json_response(int status, std::string body) {
    return {.status = status, .headers = {{"content-type", "application/json"}}, .body = std::move(body)};
}

net::Response invoke(App& app, const net::Request& request) {
    const auto response = std::make_shared<Awaited>();
    app.invoke(request.path.substr(kInvokeRoute.size()), request.body, [response](Reply reply) {
        response->give(reply.ok ? json_response(200, std::move(reply.text))
                                : json_response(400, json_text({{"error", reply.text}})));
    });
    return response->take(app.stopping.token());
}

net::Response tray(App& app, HeadlessDesktop& desktop) {
    const auto response = std::make_shared<Awaited>();
    desktop.post([&desktop, response] { response->give(json_response(200, json_text(desktop.tray_json()))); });
    return response->take(app.stopping.token());
}

net::Response choose_entry(HeadlessDesktop& desktop, std::string id) {
    desktop.post([&desktop, id = std::move(id)] { desktop.choose(id); });
    return {.status = 204};
}

net::Response file_response(const std::optional<PageFile>& file) {
    if (!file) return {.status = 404};
    return {.headers = {{"content-type", std::string(file->content_type)}, {"content-security-policy", kPolicy}},
            .body = std::string(file->bytes)};
}

net::Response page_with_invoke_script() {
    auto page = file_response(find_page_file("/index.html"));
    // In front of the whole text, the script would push the doctype aside and change how the page is laid out.
    const auto first_script = std::min(page.body.find("<script"), page.body.size());
    if (page.status == 200) page.body.insert(first_script, R"(<script src="/invoke.js"></script>)");
    return page;
}

}  // namespace

net::Response answer(App& app, HeadlessDesktop& desktop, const net::Request& request) {
    const auto& path = request.path;
    if (request.method == "POST" && path.starts_with(kInvokeRoute)) return invoke(app, request);
    if (request.method == "POST" && path.starts_with(kTrayRoute))
        return choose_entry(desktop, path.substr(kTrayRoute.size()));
    if (request.method != "GET") return {.status = 404};
    if (path == "/tray") return tray(app, desktop);
    if (path == "/") return page_with_invoke_script();
    if (path == "/invoke.js") return file_response(PageFile{"text/javascript; charset=utf-8", embedded::invoke_script});
    return file_response(find_page_file(path));
}

}  // namespace tavro::desktop
