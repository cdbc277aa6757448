#pragma once

#include <filesystem>
#include <stop_token>

namespace tavro::desktop {

// Replaces the installation of a program, which is the folder above the program's own. The new version waits in a
// private folder beside the installation, which goes with this object: whatever fails, the installation is whole, old
// or new, and nothing remains beside it.
class InstallationSwap {
  public:
    // Fails, and touches nothing, unless that folder holds `bin` and `Resources` and nothing else. So the folder of a
    // checkout, or a home folder with a `bin`, is never taken for an installation.
    explicit InstallationSwap(const std::filesystem::path& program);
    ~InstallationSwap();
    InstallationSwap(const InstallationSwap&) = delete;
    InstallationSwap& operator=(const InstallationSwap&) = delete;

    // Where the caller puts the new version's archive, and verifies it, before `unpack`.
    std::filesystem::path archive() const { return work_ / "update.tar.gz"; }

    void unpack(const std::stop_token& cancel);
    // Only for the end of the application: until then its server, which it may start anew, must be of its own version.
    void swap();

  private:
    std::filesystem::path unpacked() const { return work_ / "unpacked"; }

    const std::filesystem::path program_;
    const std::filesystem::path installation_;
    const std::filesystem::path work_;
};

}  // namespace tavro::desktop
