#pragma once

namespace tavro {

// Starts the server from the environment and serves until SIGINT or SIGTERM; then requests under way and running jobs
// are finished. A start that cannot go on throws the Error that says why.
void serve();

}  // namespace tavro
