#pragma once

#include "runs/running_streams.h"

namespace tavro {

class JobRegistry;
struct Providers;

// What runs need of the server. All of it outlives the jobs.
struct RunServices {
    Providers& providers;
    RunningStreams& running;
    JobRegistry& jobs;
};

}  // namespace tavro
