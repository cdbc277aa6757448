#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Where a workspace's database lies. With a master key of 32 hexadecimal bytes it is <data>/ws/<w>/warehouse.db. With
// any other key, and where that file exists already, it is the single file <data>/ws/<w>.db.
namespace tavro {

struct WorkspaceLayout {
    WorkspaceLayout(const std::filesystem::path& data_dir, const std::string& workspace)
        : in_folder(data_dir / "ws" / workspace / "warehouse.db"), single(data_dir / "ws" / (workspace + ".db")) {}

    // The one of the two that a Store with this key opens, or creates.
    const std::filesystem::path& file_for(std::string_view master_key) const;

    const std::filesystem::path in_folder, single;
};

}  // namespace tavro
