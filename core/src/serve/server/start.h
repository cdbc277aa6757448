#pragma once

namespace tavro {

struct Settings;

// Starts the server and serves until SIGINT or SIGTERM; then requests under way and running jobs are finished. A start
// that cannot go on throws the Error that says why.
void serve(const Settings& settings);

}  // namespace tavro
