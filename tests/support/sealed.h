#pragma once

#include <filesystem>
#include <string_view>

#include "base/sealed_file.h"

namespace tavro::test {

// As the body of a request waits on the disk.
inline SealedFile sealed(std::string_view bytes) {
    SealedFile file(std::filesystem::temp_directory_path() / "tavro-test-body");
    file.append(bytes);
    return file;
}

}  // namespace tavro::test
