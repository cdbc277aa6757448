#pragma once

#include <signal.h>
#include <sys/resource.h>

namespace tavro::test {

// Files of this process end at 64 KB while this lives, as on a full disk.
class FullDisk {
  public:
    FullDisk() {
        ::signal(SIGXFSZ, SIG_IGN);
        ::getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit small{64 * 1024, before_.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &small);
    }
    ~FullDisk() { ::setrlimit(RLIMIT_FSIZE, &before_); }

  private:
    rlimit before_;
};

}  // namespace tavro::test
