#pragma once

#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>

namespace tavro::test {

// Programs that are started while this lives may write core files as large as the system allows.
class CoresAllowed {
  public:
    CoresAllowed() {
        ::getrlimit(RLIMIT_CORE, &before_);
        const rlimit raised{before_.rlim_max, before_.rlim_max};
        ::setrlimit(RLIMIT_CORE, &raised);
    }
    ~CoresAllowed() { ::setrlimit(RLIMIT_CORE, &before_); }
    CoresAllowed(const CoresAllowed&) = delete;
    CoresAllowed& operator=(const CoresAllowed&) = delete;

  private:
    rlimit before_;
};

// Has a child of this process crash, and tells whether it left a core file. The child is still to be waited for.
inline bool crash_leaves_core(pid_t child) {
    ::kill(child, SIGABRT);
    siginfo_t end{};
    ::waitid(P_PID, static_cast<id_t>(child), &end, WEXITED | WNOWAIT);
    return end.si_code == CLD_DUMPED;
}

}  // namespace tavro::test
