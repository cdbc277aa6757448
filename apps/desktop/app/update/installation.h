#pragma once

#include <filesystem>
#include <stop_token>

namespace tavro::desktop {

// Replaces the installation of a program, which is the folder above the program's own. All work happens in a private
// folder beside the installation, which goes with this object: whatever fails, the installation is whole, old or new,
// and nothing remains beside it.
class InstallationSwap {
  public:
    // Fails, and touches nothing, unless that folder holds `bin` and `Resources` and nothing else. So the folder of a
    // checkout, or a home folder with a `bin`, is never taken for an installation.
    explicit InstallationSwap(const std::filesystem::path& program);
    ~InstallationSwap();
    InstallationSwap(const InstallationSwap&) = delete;
    InstallationSwap& operator=(const InstallationSwap&) = delete;

    // Where the caller puts the new version's archive, and verifies it, before `swap`.
    std::filesystem::path archive() const { return work_ / "update.tar.gz"; }

    void swap(const std::stop_token& cancel);

  private:
    const std::filesystem::path program_;
    const std::filesystem::path installation_;
    const std::filesystem::path work_;
};

}  // namespace tavro::desktop
