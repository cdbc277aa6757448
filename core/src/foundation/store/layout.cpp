#include "store/layout.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto.h"
#include "base/text.h"

namespace tavro {

namespace {

namespace fs = std::filesystem;

// These labels separate the uses of the one master key. Never change them: existing files would not open.
constexpr std::string_view kFolderLabel = "tavro/workspace/1";
constexpr std::string_view kSingleFileLabel = "ws/";

constexpr std::size_t kRawKeyBytes = 32, kMinimumKeyLength = 32;
constexpr const char* kWrongKey = "the space does not open: wrong master key, or altered file";

fs::path file_in_folder(const fs::path& data_dir, const std::string& workspace) {
    return data_dir / "ws" / workspace / "warehouse.db";
}

fs::path single_file(const fs::path& data_dir, const std::string& workspace) {
    return data_dir / "ws" / (workspace + ".db");
}

// Only a file that is certainly missing counts as missing, because another one would be made in its place. A link
// counts as the file, also while the disk that it leads to is absent.
bool is_there(const fs::path& file) {
    std::error_code error;
    const auto status = fs::symlink_status(file, error);
    if (status.type() == fs::file_type::none) throw Error(fmt::format("data folder: {}", error.message()));
    return fs::exists(status);
}

std::string database_key(std::string_view master_key, std::string_view label, std::string_view workspace) {
    return hex(hmac_sha256(master_key, std::string(label).append(workspace)));
}

bool key_opens(db::Connection& db, const std::string& key_hex) {
    db.batch("PRAGMA key = \"x'" + key_hex + "'\";");
    try {
        db.count("SELECT count(*) FROM sqlite_master");
        return true;
    } catch (const db::Error& error) {
        // With a wrong key the first page makes no sense. Any other failure says nothing of the key.
        const auto code = error.primary_code();
        if (code == SQLITE_NOTADB || code == SQLITE_CORRUPT) return false;
        // The first read creates the journal's index beside the file.
        const bool disk = code == SQLITE_IOERR || code == SQLITE_FULL;
        throw Error(fmt::format("the space does not open: {}{}", error.message(), disk ? ". Is the disk full?" : ""));
    }
}

// An empty file, as a start that was interrupted may leave it, would open under every key.
bool opens(const WorkspaceFile& file) {
    auto db = db::Connection::reader(file.path);
    return key_opens(db, file.key_hex) && db.count("SELECT count(*) FROM sqlite_master") > 0;
}

// Whether workspaces lie in the data folder and the key opens none of them.
bool is_foreign_key(const fs::path& data_dir, std::string_view master_key) {
    bool found = false;
    for (const auto& name : stored_workspaces(data_dir)) {
        const auto file = workspace_file(data_dir, name, master_key);
        if (fs::file_size(file.path) == 0) continue;
        if (opens(file)) return false;
        found = true;
    }
    return found;
}

}  // namespace

void check_master_key(std::string_view key) {
    if (key.size() < kMinimumKeyLength) throw Error("TAVRO_MASTER_KEY must be at least 32 characters");
}

std::vector<std::string> stored_workspaces(const fs::path& data_dir) {
    std::vector<std::string> names;
    if (!is_there(data_dir / "ws")) return names;
    std::error_code error;
    for (fs::directory_iterator it(data_dir / "ws", error), end; !error && it != end; it.increment(error)) {
        const auto& path = it->path();
        if (is_there(path / "warehouse.db")) {
            names.push_back(path.filename().string());
        } else if (path.extension() == ".db") {
            names.push_back(path.stem().string());
        }
    }
    if (error) throw Error(fmt::format("data folder: {}", error.message()));
    std::ranges::sort(names);
    return names;
}

bool workspace_exists(const fs::path& data_dir, const std::string& workspace) {
    return is_there(file_in_folder(data_dir, workspace)) || is_there(single_file(data_dir, workspace));
}

bool holds_data(const fs::path& data_dir) {
    return is_there(data_dir / "key.check") || !stored_workspaces(data_dir).empty();
}

WorkspaceFile workspace_file(const fs::path& data_dir, const std::string& workspace, std::string_view master_key) {
    if (workspace == "." || workspace == ".." || workspace.find('/') != workspace.npos)
        throw Error(fmt::format("'{}' cannot name a workspace, because its data would lie elsewhere", workspace));
    const auto folder_path = file_in_folder(data_dir, workspace);
    const WorkspaceFile single{single_file(data_dir, workspace), database_key(master_key, kSingleFileLabel, workspace)};
    const bool has_folder = is_there(folder_path), has_single = is_there(single.path);

    if (!has_folder && !has_single && is_foreign_key(data_dir, master_key)) throw Error(kWrongKey);

    const auto raw_key = unhex(trim(master_key)).value_or("");
    if (raw_key.size() != kRawKeyBytes) {
        if (has_folder && !has_single) throw Error(kWrongKey);
        return single;
    }
    WorkspaceFile in_folder{folder_path, database_key(raw_key, kFolderLabel, workspace)};
    // Earlier versions took a mistyped key and began a single file with it beside the folder.
    if (has_single && has_folder) return opens(single) ? single : in_folder;
    return has_single ? single : in_folder;
}

void apply_key(db::Connection& db, const std::string& key_hex) {
    if (!key_opens(db, key_hex)) throw Error(kWrongKey);
}

}  // namespace tavro
