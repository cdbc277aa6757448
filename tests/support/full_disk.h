#pragma once

#include <signal.h>
#include <sys/resource.h>

namespace tavro::test {

// Files of this process end at the given size while this lives, as on a full disk.
class FullDisk {
  public:
    explicit FullDisk(rlim_t bytes = 64 * 1024) {
        ::signal(SIGXFSZ, SIG_IGN);
        ::getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit small{bytes, before_.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &small);
    }
    ~FullDisk() { ::setrlimit(RLIMIT_FSIZE, &before_); }

  private:
    rlimit before_;
};

}  // namespace tavro::test
