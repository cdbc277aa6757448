#include "gtk/gtk_shell.h"

#include <fmt/format.h>
#include <glib-unix.h>

#include <clocale>
#include <csignal>

#include "app/app.h"
#include "app/page_files.h"
#include "base/error.h"
#include "gtk/page_view.h"

namespace tavro::desktop {

namespace {

constexpr const char* kApplicationId = "app.tavro.data";
constexpr const char* kOpenGlSetting = "GDK_GL";

using Work = std::function<void()>;

// No exception may pass through GTK's frames.
gboolean run_posted(gpointer work) {
    try {
        (*static_cast<Work*>(work))();
    } catch (const std::exception& error) {
        fmt::print(stderr, "[tavro] {}\n", error.what());
    }
    return G_SOURCE_REMOVE;
}

void set_icon(GtkWindow* window) {
    // X11 takes no window icon of 512 pixels.
    const auto bytes = find_page_file("/icons/icon-192.png").value().bytes;
    const Owned<GInputStream> source(
        g_memory_input_stream_new_from_data(bytes.data(), static_cast<gssize>(bytes.size()), nullptr));
    const Owned<GdkPixbuf> icon(gdk_pixbuf_new_from_stream(source.get(), nullptr, nullptr));
    gtk_window_set_icon(window, icon.get());
}

}  // namespace

GtkShell::GtkShell(char** arguments)
    : arguments_(arguments), application_(g_application_new(kApplicationId, G_APPLICATION_DEFAULT_FLAGS)) {
    // GTK would load the OpenGL driver at its start, some 30 MB that the tray never uses. It takes this setting from
    // the environment only, which must be written before the bus's thread starts.
    g_setenv(kOpenGlSetting, "disable", TRUE);
    g_set_application_name("Tavro");
    g_signal_connect(application_.get(), "activate", G_CALLBACK(on_second_launch), this);
    GError* failure = nullptr;
    if (g_application_register(application_.get(), nullptr, &failure)) return;
    const Error error(failure->message);
    g_error_free(failure);
    throw error;
}

bool GtkShell::hand_over_to_running_instance() {
    if (!g_application_get_is_remote(application_.get())) return false;
    g_application_activate(application_.get());
    g_dbus_connection_flush_sync(g_application_get_dbus_connection(application_.get()), nullptr, nullptr);
    return true;
}

void GtkShell::connect_to_display() {
    if (!gtk_init_check(nullptr, nullptr)) throw Error("there is no display");
    // The programs that the application opens keep their OpenGL.
    g_unsetenv(kOpenGlSetting);
    // GTK has taken the person's locale, and numbers in files and requests must not follow it.
    std::setlocale(LC_NUMERIC, "C");
    for (const int signal : {SIGTERM, SIGINT}) g_unix_signal_add(signal, on_signal, this);
}

void GtkShell::run(App& app) {
    app_ = &app;
    app.setup();
    gtk_main();
    close_window();
    // The connection to the bus closes with the old program, which frees the application's id for the new one.
    if (restarting_) restart_program(app.config, arguments_);
}

void GtkShell::on_second_launch(GApplication*, GtkShell* self) { self->app_->open_main_window(); }

gboolean GtkShell::on_signal(gpointer self) {
    static_cast<GtkShell*>(self)->app_->quit();
    return G_SOURCE_CONTINUE;
}

void GtkShell::post(Work work) {
    g_idle_add_full(G_PRIORITY_DEFAULT, run_posted, new Work(std::move(work)),
                    [](gpointer posted) { delete static_cast<Work*>(posted); });
}

void GtkShell::open_window() try {
    if (!window_) build_window();
    gtk_window_present(GTK_WINDOW(window_));
} catch (const std::exception& error) {
    close_window();
    fmt::print(stderr, "[tavro] window failed: {}\n", error.what());
}

void GtkShell::build_window() {
    window_ = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    g_signal_connect(window_, "destroy", G_CALLBACK(gtk_widget_destroyed), &window_);
    gtk_window_set_title(GTK_WINDOW(window_), "Tavro");
    gtk_window_set_default_size(GTK_WINDOW(window_), 1152, 720);
    set_icon(GTK_WINDOW(window_));
    GtkWidget* page = new_page_view(*app_);
    gtk_widget_set_size_request(page, 800, 500);
    gtk_container_add(GTK_CONTAINER(window_), page);
    gtk_widget_show_all(window_);
    gtk_widget_grab_focus(page);
}

void GtkShell::close_window() {
    if (window_) gtk_widget_destroy(window_);
    gdk_display_flush(gdk_display_get_default());
}

bool GtkShell::copy_text(const std::string& text) {
    gtk_clipboard_set_text(gtk_clipboard_get(GDK_SELECTION_CLIPBOARD), text.c_str(), -1);
    return true;
}

void GtkShell::restart() {
    restarting_ = true;
    exit();
}

}  // namespace tavro::desktop
