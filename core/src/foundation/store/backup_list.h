#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/platform.h"
#include "store/store.h"

namespace tavro {

// One entry of a workspace's backup folder.
struct Backup {
    std::string name;
    // Absent for a copy that an earlier build made, or that somebody put there.
    std::optional<platform::Uptime> made = {};
};

std::filesystem::path backup_folder(const Store& store);

// The entries of the folder, the oldest first. The file <data>/backups/.<workspace>.list tells in which order they
// came, because the times of the files, and those in their names, are as wrong as the machine's clock was then. A copy
// that it lacks has its place by the time in its name, and comes first when that time is still to come.
std::vector<Backup> list_backups(const Store& store);

// Lists a copy as the newest one. It gets its name afterwards, so that none is ever unlisted.
void list_next_backup(const Store& store, const std::string& name);

// The time of day by the machine's clock, as it stands in a copy's name: "20250102T030405006".
std::string backup_time_text(std::chrono::system_clock::time_point time);

}  // namespace tavro
