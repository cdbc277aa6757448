#pragma once

#include <filesystem>
#include <stop_token>

namespace tavro::desktop {

// Unpacks a .tar.gz file into an empty folder; when this returns, the files are on the disk. Fails on an entry with an
// absolute path or "..", on a link and on whatever else is neither a file nor a folder. The caller removes what a
// failure leaves in the folder.
void unpack_archive(const std::filesystem::path& file, const std::filesystem::path& folder,
                    const std::stop_token& cancel);

}  // namespace tavro::desktop
