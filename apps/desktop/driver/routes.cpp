#include <future>

#include "app/app.h"
#include "app/page_files.h"
#include "driver/headless_desktop.h"
#include "embedded/invoke_script.h"
#include "net/answers.h"

namespace tavro::desktop {

namespace {

constexpr const char* kPolicy = "default-src 'self'; connect-src 'self'; img-src 'self' data:";
constexpr std::string_view kInvokeRoute = "/invoke/";
constexpr std::string_view kTrayRoute = "/tray/";

net::Response invoke(App& app, const net::Request& request) {
    const auto reply = std::make_shared<std::promise<Reply>>();
    auto given = reply->get_future();
    app.invoke(request.path.substr(kInvokeRoute.size()), request.body,
               [reply](Reply answer) { reply->set_value(std::move(answer)); });
    const auto [ok, text] = given.get();
    if (!ok) return net::json_answer({{"error", text}}, 400);
    return {.headers = {{"content-type", "application/json"}}, .body = text};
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

net::Response HeadlessDesktop::answer(App& app, const net::Request& request) {
    const auto& path = request.path;
    if (request.method == "POST" && path.starts_with(kInvokeRoute)) return invoke(app, request);
    if (request.method == "POST" && path.starts_with(kTrayRoute)) {
        post([this, id = path.substr(kTrayRoute.size())] { choose(id); });
        return net::status_only(204);
    }
    if (request.method != "GET") return net::status_only(404);
    if (path == "/tray") {
        const auto shown = std::make_shared<std::promise<Json>>();
        post([this, shown] { shown->set_value(tray_json()); });
        return net::json_answer(shown->get_future().get());
    }
    if (path == "/") return page_with_invoke_script();
    if (path == "/invoke.js") return file_response(PageFile{"text/javascript; charset=utf-8", embedded::invoke_script});
    return file_response(find_page_file(path));
}

}  // namespace tavro::desktop
