#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"

// Where a workspace's database lies, and the key that opens it. With a master key of 32 hexadecimal bytes that is
// <data>/ws/<w>/warehouse.db, keyed from those bytes. With any other key, and where that file exists already, it is the
// single file <data>/ws/<w>.db, keyed from the master key's text as given.
namespace tavro {

struct WorkspaceFile {
    std::filesystem::path path;
    std::string key_hex;  // of the database: 64 lower-case hexadecimal characters
};

// Refuses a key that is too short for any workspace.
void check_master_key(std::string_view key);

// The names of the workspaces that lie in this data folder, in order.
std::vector<std::string> stored_workspaces(const std::filesystem::path& data_dir, std::string_view master_key);
bool workspace_exists(const std::filesystem::path& data_dir, const std::string& workspace);
// Whether any workspace lies in this data folder, or a file "key.check", by which a person marks it as in use.
bool holds_data(const std::filesystem::path& data_dir);

// The workspace's file, or the one to create when it has none. A mistyped key must not begin a new workspace beside the
// others, so one of the other form than that of the workspace's file is refused, and for a new workspace one that opens
// none of those that are there.
WorkspaceFile workspace_file(const std::filesystem::path& data_dir, const std::string& workspace,
                             std::string_view master_key);

// The first thing that a new connection needs. Refuses a key that does not open the file.
void apply_key(db::Connection& db, const std::string& key_hex);

}  // namespace tavro
