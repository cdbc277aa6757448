#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "store/store.h"

// Complete copies of a workspace, encrypted with its own key, in <data>/backups/<workspace>/<kind>-<UTC time>.db. The
// system never restores one: a copy is a workspace file that opens with that workspace's key.
namespace tavro {

// Kinds: "daily", "manual", "before-import", "before-drop-<name>", "before-purge-<name>". Writes wait until the copy is
// complete. A failed copy leaves no file.
std::filesystem::path store_backup(Store& store, std::string_view kind);

// The same on a writer that the caller already holds outside a transaction, so that nothing is written between the copy
// and what the caller does next.
std::filesystem::path backup_held_writer(Store& store, db::Connection& writer, std::string_view kind);

struct Backup {
    std::string name;
    std::filesystem::file_time_type time;
};
// The newest file of any kind.
std::optional<Backup> store_last_backup(const Store& store);

// Removes the daily copies that are not among the folder's last `keep` files by name. The newest daily copy and the
// copies of other kinds always stay.
void store_prune_daily_backups(const Store& store, std::size_t keep);

// Makes the daily copy when the newest one of any kind is more than a day old, and thins the daily ones to 14.
void backup_daily(Store& store);

}  // namespace tavro
