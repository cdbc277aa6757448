#include "server/data_folder_lock.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>

#include <cerrno>

#include "base/error.h"

namespace tavro {

DataFolderLock::DataFolderLock(const std::filesystem::path& data_dir)
    : folder_(::open(data_dir.c_str(), O_RDONLY | O_CLOEXEC)) {}

bool DataFolderLock::take() {
    return !folder_ || ::flock(folder_.number(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

DataFolderLock lock_without_server(const std::filesystem::path& data_dir) {
    DataFolderLock lock(data_dir);
    if (lock.take()) return lock;
    throw Error(fmt::format(
        "Tavro still runs and uses the data in {}. Stop it first: the desktop application with \"Quit "
        "Tavro\" in its menu, since it goes on when its window is closed, and a server where it was started.",
        data_dir.string()));
}

}  // namespace tavro
