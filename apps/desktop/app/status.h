#pragma once

#include <string>

#include "base/json.h"
#include "core/engine.h"

namespace tavro::desktop {

class App;

// Asks the server for the account and keeps the answer. Without an answer the last one stays.
void refresh_account(App& app);

// Signs this machine out of the person's account: through the server, or by deleting its link file when there is none.
void sign_out(App& app);

// One pass of the status loop: the server's health, the account, and the status line in the tray's menu and tooltip. A
// warning mark stands beside the icon when the line reports trouble.
void refresh_status(App& app);

// A line that reports trouble begins with "⚠".
std::string status_line(const EngineStatus& engine, const Json& account, bool locked = false);

}  // namespace tavro::desktop
