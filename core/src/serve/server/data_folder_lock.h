#pragma once

#include <filesystem>

#include "base/files.h"

namespace tavro {

// Held by whoever needs a data folder alone: a server, or a command that works on what a server would keep in memory.
class DataFolderLock {
  public:
    explicit DataFolderLock(const std::filesystem::path& data_dir);

    // False while another process holds it. On a file system without locks nobody ever does.
    bool take();

  private:
    Descriptor folder_;
};

// For a command, which refuses to begin while a server has the data.
DataFolderLock lock_without_server(const std::filesystem::path& data_dir);

}  // namespace tavro
