#pragma once

#include <cstddef>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"

namespace tavro {

// Bytes that wait on the disk and that nobody else can read: they are encrypted under a key that only this object has,
// in a file without a name. So nothing is left of them when the process ends, however that happens.
class SealedFile {
  public:
    // The file lies in the same folder. See `remove_leftovers` for a process that is killed before the name is gone.
    explicit SealedFile(const std::filesystem::path& beside);

    // After a failure the file is of no use any more.
    void append(std::string_view bytes);

    std::size_t size() const { return size_; }
    // Gives the bytes in the pieces in which they were appended.
    void read(const std::function<void(std::string_view piece)>& take) const;
    std::string whole() const;

  private:
    Descriptor file_;
    const std::string key_;
    std::vector<std::size_t> pieces_;  // their sizes
    std::size_t size_ = 0;
};

}  // namespace tavro
