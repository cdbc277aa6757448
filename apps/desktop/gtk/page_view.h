#pragma once

#include <gtk/gtk.h>

namespace tavro::desktop {

class App;

// A web view that shows the compiled-in page, and nothing else ever, since whatever it shows can call the
// application's commands. WebKit's processes end with the widget.
GtkWidget* new_page_view(App& app);

}  // namespace tavro::desktop
