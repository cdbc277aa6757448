#pragma once

#include "net/http.h"

namespace tavro::desktop {

class App;
class HeadlessDesktop;

// The driver's routes:
//
//   POST /invoke/<command>   the body holds the arguments; 200 with the reply, or 400 with {"error": text}
//   GET  /tray               {"items": [{"id", "text", "enabled"}], "title", "opened"}
//   POST /tray/<id>          chooses that entry; 204
//   GET  /                   the page, with a script in front that gives it `window.tavro.invoke`
//   GET  /<file>             a file of the page
//
// It waits for the command or the main thread; a request that is open when the application stops is answered 503.
net::Response answer(App& app, HeadlessDesktop& desktop, const net::Request& request);

}  // namespace tavro::desktop
