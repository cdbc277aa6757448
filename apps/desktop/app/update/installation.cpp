#include "app/update/installation.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <set>

#include "app/update/unpack.h"
#include "base/error.h"
#include "base/platform.h"

namespace tavro::desktop {

namespace {

namespace fs = std::filesystem;

bool holds_only_the_application(const fs::path& folder) {
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(folder)) names.insert(entry.path().filename());
    return names == std::set<std::string>{"bin", "Resources"};
}

fs::path installation_of(const fs::path& program) {
    const auto folder = program.parent_path().parent_path();
    if (program.parent_path().filename() != "bin" || !holds_only_the_application(folder))
        throw Error("this program does not lie in an installation: a folder with bin and Resources and nothing else");
    return folder;
}

void require_program(const fs::path& unpacked, const fs::path& name) {
    if (!fs::is_regular_file(unpacked / name) || ::access((unpacked / name).c_str(), X_OK) != 0)
        throw Error(fmt::format("the archive does not hold the program {}", name.string()));
}

}  // namespace

InstallationSwap::InstallationSwap(const fs::path& program)
    : program_(program),
      installation_(installation_of(program)),
      work_(installation_.parent_path() / fmt::format(".{}.update", installation_.filename().string())) {
    // The name is always the same, so that the next update clears what a killed one left.
    fs::remove_all(work_);
    if (::mkdir(work_.c_str(), S_IRWXU) != 0)
        throw Error(fmt::format("cannot write beside {}: {}", installation_.string(), std::strerror(errno)));
}

InstallationSwap::~InstallationSwap() {
    std::error_code error;
    fs::remove_all(work_, error);
    if (error) spdlog::warn("cannot remove {}: {}", work_.string(), error.message());
}

void InstallationSwap::unpack(const std::stop_token& cancel) {
    unpack_archive(archive(), unpacked(), cancel);
    require_program(unpacked(), "Tavro/bin" / program_.filename());
    require_program(unpacked(), "Tavro/Resources/tavro-core");
    fs::remove(archive());
}

void InstallationSwap::swap() {
    // Whatever was put into the folder meanwhile would go with the old version.
    installation_of(program_);
    platform::exchange_paths(unpacked() / "Tavro", installation_);
}

}  // namespace tavro::desktop
