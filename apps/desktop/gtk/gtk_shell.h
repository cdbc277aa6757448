#pragma once

#include <gtk/gtk.h>

#include "app/shell.h"
#include "gtk/owned.h"

namespace tavro::desktop {

class GtkShell : public Shell {
  public:
    // Claims the application's id on the session bus. Touches no file. The arguments are those of `main`.
    explicit GtkShell(char** arguments);

    // True when another instance has the id; that one was then asked to show its window.
    bool hand_over_to_running_instance();
    // Comes before everything below. Fails without a display.
    void connect_to_display();

    void run(App& app) override;
    void post(std::function<void()> work) override;
    void open_window() override;
    bool copy_text(const std::string& text) override;
    void exit() override { gtk_main_quit(); }
    void restart() override;

  private:
    void build_window();
    void close_window();
    static void on_second_launch(GApplication* application, GtkShell* self);
    static gboolean on_signal(gpointer self);

    char** const arguments_;
    Owned<GApplication> application_;
    App* app_ = nullptr;
    bool restarting_ = false;
    // Null while there is no window.
    GtkWidget* window_ = nullptr;
};

}  // namespace tavro::desktop
