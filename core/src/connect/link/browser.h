#pragma once

#include <string>
#include <vector>

namespace tavro {

// Starts the command of TAVRO_OPEN_CMD (default "open") with these arguments and does not wait. It gets our environment
// without the keys and tokens, and none of our descriptors. False when it could not be started.
bool start_open_command(const std::vector<std::string>& arguments);

// A browser that does not start is no failure: whoever waits for the person gives up in time.
inline void open_in_browser(const std::string& address) { start_open_command({address}); }

}  // namespace tavro
