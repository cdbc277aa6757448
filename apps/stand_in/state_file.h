#pragma once

#include <filesystem>
#include <functional>
#include <mutex>

#include "base/files.h"
#include "base/json.h"

namespace tavro::stand_in {

// The folder of the state files, open to its owner only. It is locked while this lives, because a second program on it
// would write over the shares of the first.
class StateFolder {
  public:
    explicit StateFolder(std::filesystem::path path);
    const std::filesystem::path& path() const { return path_; }

  private:
    const std::filesystem::path path_;
    Descriptor lock_;
};

// A JSON object that outlives the program.
class StateFile {
  public:
    // A missing file is the empty object. One that does not read is an Error, so that it is never written over.
    StateFile(const StateFolder& folder, std::string_view name);

    Json read() const;
    // The change is on the disk when this returns. When the function or the writing throws, nothing has changed.
    void change(const std::function<void(Json&)>& edit);

  private:
    const std::filesystem::path path_;
    mutable std::mutex mutex_;
    Json value_;
};

}  // namespace tavro::stand_in
