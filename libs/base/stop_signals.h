#pragma once

#include <signal.h>

namespace tavro {

// SIGINT and SIGTERM, blocked from here on in this thread and in every thread that it starts.
class StopSignals {
  public:
    StopSignals() {
        sigemptyset(&signals_);
        sigaddset(&signals_, SIGINT);
        sigaddset(&signals_, SIGTERM);
        pthread_sigmask(SIG_BLOCK, &signals_, nullptr);
    }

    // Returns when one of them has arrived.
    void wait() const {
        int signal = 0;
        sigwait(&signals_, &signal);
    }

  private:
    sigset_t signals_;
};

}  // namespace tavro
