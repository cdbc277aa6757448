#include "server/data_folder_lock.h"

#include <fcntl.h>
#include <sys/file.h>

#include <cerrno>

namespace tavro {

DataFolderLock::DataFolderLock(const std::filesystem::path& data_dir)
    : folder_(::open(data_dir.c_str(), O_RDONLY | O_CLOEXEC)) {}

bool DataFolderLock::take() {
    return !folder_ || ::flock(folder_.number(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

}  // namespace tavro
