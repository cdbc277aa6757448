// tavro-page-probe: the desktop application with its real window, into which a test can reach. Each line of standard
// input is the body of an asynchronous function that runs in the page; its result is written as "= " and a JSON text.

#include <webkit2/webkit2.h>

#include <iostream>

#include "app/app.h"
#include "gtk/gtk_shell.h"
#include "gtk/indicator_tray.h"

namespace {

using namespace tavro::desktop;

WebKitWebView* find_page() {
    WebKitWebView* page = nullptr;
    GList* windows = gtk_window_list_toplevels();
    for (GList* window = windows; window; window = window->next)
        if (auto* child = gtk_bin_get_child(GTK_BIN(window->data)); WEBKIT_IS_WEB_VIEW(child))
            page = WEBKIT_WEB_VIEW(child);
    g_list_free(windows);
    return page;
}

// A script that fails, or gives undefined, has the result null.
void print_result(GObject* page, GAsyncResult* result, gpointer) {
    const Owned<JSCValue> value(
        webkit_web_view_call_async_javascript_function_finish(WEBKIT_WEB_VIEW(page), result, nullptr));
    char* text = value ? jsc_value_to_json(value.get(), 0) : nullptr;
    std::cout << "= " << (text ? text : "null") << std::endl;
    g_free(text);
}

void run_in_page(const std::string& body) {
    if (auto* page = find_page()) {
        webkit_web_view_call_async_javascript_function(page, body.c_str(), -1, nullptr, nullptr, nullptr, nullptr,
                                                       print_result, nullptr);
    } else {
        std::cout << "= null" << std::endl;
    }
}

}  // namespace

int main(int, char** arguments) {
    // A read through the C library would hold a lock that the application needs at its end.
    std::ios::sync_with_stdio(false);
    // Otherwise the reading thread would flush the output that the main thread writes.
    std::cin.tie(nullptr);
    GtkShell shell(arguments);
    shell.connect_to_display();
    tavro::Thread([&shell] {
        for (std::string line; std::getline(std::cin, line);) shell.post([line] { run_in_page(line); });
    }).detach();
    IndicatorTray tray;
    run_app(build_config(), shell, tray);
}
