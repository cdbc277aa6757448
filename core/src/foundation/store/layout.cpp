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

constexpr std::string_view kSingleFile = ".db";

// An earlier release kept the default workspace without a name where the setting was an empty text.
constexpr const char *kDefault = "default", *kNameless = "";

constexpr std::size_t kRawKeyBytes = 32, kMinimumKeyLength = 32;
constexpr const char* kWrongKey = "the space does not open: wrong master key, or altered file";

fs::path file_in_folder(const fs::path& data_dir, const std::string& workspace) {
    return data_dir / "ws" / workspace / "warehouse.db";
}

fs::path single_file(const fs::path& data_dir, const std::string& workspace) {
    return data_dir / "ws" / std::string(workspace).append(kSingleFile);
}

// Only a file that is certainly missing counts as missing, because another one would be made in its place. A link
// counts as the file, also while the disk that it leads to is absent.
bool is_there(const fs::path& file) {
    std::error_code error;
    const auto status = fs::symlink_status(file, error);
    if (status.type() == fs::file_type::none) throw Error(fmt::format("data folder: {}", error.message()));
    return fs::exists(status);
}

// A start that was interrupted leaves an empty file, as does a copy for which the disk had no room. Such a file is no
// workspace: it would open under every key.
bool is_workspace(const fs::path& file) {
    std::error_code absent_disk;
    return is_there(file) && fs::file_size(file, absent_disk) != 0;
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

bool opens(const WorkspaceFile& file) {
    auto db = db::Connection::reader(file.path);
    return key_opens(db, file.key_hex);
}

bool has_file(const fs::path& data_dir, const std::string& workspace) {
    return is_workspace(file_in_folder(data_dir, workspace)) || is_workspace(single_file(data_dir, workspace));
}

// Where a new workspace of this name would lie.
WorkspaceFile file_for_key(const fs::path& data_dir, const std::string& workspace, std::string_view master_key) {
    if (const auto raw_key = unhex(trim(master_key)); raw_key && raw_key->size() == kRawKeyBytes)
        return {file_in_folder(data_dir, workspace), database_key(*raw_key, kFolderLabel, workspace)};
    return {single_file(data_dir, workspace), database_key(master_key, kSingleFileLabel, workspace)};
}

// The default workspace's file where it has no name. In its place may also lie the single file of a workspace
// "warehouse", which this key does not open.
std::optional<WorkspaceFile> nameless_file(const fs::path& data_dir, std::string_view master_key) {
    auto file = file_for_key(data_dir, kNameless, master_key);
    if (has_file(data_dir, kDefault) || !is_workspace(file.path) || !opens(file)) return std::nullopt;
    return file;
}

std::vector<std::string> names_in(const fs::path& data_dir, const std::optional<WorkspaceFile>& nameless) {
    std::vector<std::string> names;
    if (!is_there(data_dir / "ws")) return names;
    std::error_code error;
    for (fs::directory_iterator it(data_dir / "ws", error), end; !error && it != end; it.increment(error)) {
        const auto& path = it->path();
        if (is_workspace(path / "warehouse.db")) {
            names.push_back(path.filename().string());
        } else if (nameless && path == nameless->path) {
            names.emplace_back(kDefault);
        } else if (const auto file = path.filename().string(); file.ends_with(kSingleFile) && is_workspace(path)) {
            names.push_back(file.substr(0, file.size() - kSingleFile.size()));
        }
    }
    if (error) throw Error(fmt::format("data folder: {}", error.message()));
    std::ranges::sort(names);
    return names;
}

bool lies_in(const fs::path& folder, const fs::path& file) {
    const auto way = file.lexically_normal().lexically_relative(folder.lexically_normal());
    return !way.empty() && *way.begin() != "..";
}

// Whether workspaces lie in the data folder and the key opens none of them.
bool is_foreign_key(const fs::path& data_dir, std::string_view master_key) {
    bool found = false;
    for (const auto& name : stored_workspaces(data_dir, master_key)) {
        const auto file = workspace_file(data_dir, name, master_key);
        if (opens(file)) return false;
        found = true;
    }
    return found;
}

}  // namespace

void check_master_key(std::string_view key) {
    if (key.size() < kMinimumKeyLength) throw Error("TAVRO_MASTER_KEY must be at least 32 characters");
}

std::vector<std::string> stored_workspaces(const fs::path& data_dir, std::string_view master_key) {
    return names_in(data_dir, nameless_file(data_dir, master_key));
}

bool workspace_exists(const fs::path& data_dir, const std::string& workspace) {
    return has_file(data_dir, workspace) || (workspace == kDefault && has_file(data_dir, kNameless));
}

bool holds_data(const fs::path& data_dir) {
    return is_there(data_dir / "key.check") || !names_in(data_dir, std::nullopt).empty();
}

WorkspaceFile workspace_file(const fs::path& data_dir, const std::string& workspace, std::string_view master_key) {
    const auto folder_path = file_in_folder(data_dir, workspace);
    const WorkspaceFile single{single_file(data_dir, workspace), database_key(master_key, kSingleFileLabel, workspace)};
    const bool has_folder = is_workspace(folder_path), has_single = is_workspace(single.path);

    // An earlier release took such names too, and what it wrote must open.
    const bool leads_elsewhere = workspace == "." || workspace == ".." || workspace.find('/') != workspace.npos;
    if (leads_elsewhere && !((has_folder || has_single) && lies_in(data_dir, folder_path)))
        throw Error(fmt::format("'{}' cannot name a workspace, because its data would lie elsewhere", workspace));
    if (!has_folder && !has_single) {
        if (auto nameless = workspace == kDefault ? nameless_file(data_dir, master_key) : std::nullopt)
            return std::move(*nameless);
        if (is_foreign_key(data_dir, master_key)) throw Error(kWrongKey);
    }

    const auto fitting = file_for_key(data_dir, workspace, master_key);
    const bool fits_folder = fitting.path == folder_path;
    if (has_folder && !has_single && !fits_folder) throw Error(kWrongKey);
    // Earlier versions took a mistyped key and began a single file with it beside the folder.
    if (has_folder && has_single && fits_folder && !opens(single)) return fitting;
    return has_single ? single : fitting;
}

void apply_key(db::Connection& db, const std::string& key_hex) {
    if (!key_opens(db, key_hex)) throw Error(kWrongKey);
}

}  // namespace tavro
