#pragma once

#include <optional>
#include <string>
#include <vector>

namespace tavro {

// Starts the command of TAVRO_OPEN_CMD (default "open") with these arguments and does not wait. It gets our environment
// without the keys and tokens, and none of our descriptors. Gives the reason when it could not be started.
std::optional<std::string> start_open_command(const std::vector<std::string>& arguments);

// Only a server on the person's own machine can start their applications, and one that runs for tests must not.
bool may_start_applications();

// A browser that does not start is no failure: whoever waits for the person gives up in time.
inline void open_in_browser(const std::string& address) { start_open_command({address}); }

}  // namespace tavro
