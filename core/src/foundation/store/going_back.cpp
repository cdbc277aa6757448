#include "store/going_back.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <fstream>

#include "base/files.h"
#include "base/time.h"
#include "store/backup_list.h"

namespace tavro {

namespace {

namespace fs = std::filesystem;

// The journal, and its index, which SQLite makes anew.
constexpr const char *kJournal = "-wal", *kJournalIndex = "-shm";

fs::path with(fs::path file, std::string_view ending) { return file += ending; }

void append_file(TemporaryFile& target, const fs::path& file) {
    std::ifstream source(file, std::ios::binary);
    std::string piece(1 << 20, '\0');
    while (source.read(piece.data(), static_cast<std::streamsize>(piece.size())) || source.gcount() > 0)
        target.append(std::string_view(piece).substr(0, static_cast<std::size_t>(source.gcount())));
    if (!source.eof()) throw Error(fmt::format("{} cannot be read", file.string()));
}

// An empty file would open under every key.
void check_copy(const fs::path& file, const std::string& key_hex) {
    auto db = db::Connection::writer(file);
    apply_key(db, key_hex);
    if (db.count("SELECT count(*) FROM sqlite_master") == 0) throw Error("it is empty");
    if (!db.texts("PRAGMA cipher_integrity_check").empty()) throw Error("a page is damaged");
}

// The journal holds the newest rows, and no stop can part them from the others once they are in the file. Where that
// fails, the workspace was no longer whole or the disk is full, and the journal is kept as it is.
void fold_journal(const WorkspaceFile& workspace) {
    try {
        auto db = db::Connection::writer(workspace.path);
        db.batch("PRAGMA key = \"x'" + workspace.key_hex + "'\"; PRAGMA journal_mode=DELETE");
    } catch (const db::Error& error) {
        if (error.primary_code() == SQLITE_BUSY)
            throw Error(fmt::format("another program has {} open", workspace.path.string()));
        spdlog::warn("{} keeps its journal: {}", workspace.path.string(), error.what());
    }
}

// A second name needs no room, and the workspace stays whole in its place. Some disks have none.
void keep_also_as(const fs::path& name, const fs::path& file) {
    std::error_code error;
    fs::create_hard_link(file, name, error);
    if (!error) return;
    TemporaryFile copy(name);
    append_file(copy, file);
    copy.keep_as(name);
}

// The journal's name follows that of its file, so that SQLite finds it.
fs::path keep_workspace(const fs::path& file) {
    const auto kept = with(file, "-before-" + backup_time_text(Clock::now()));
    keep_also_as(kept, file);
    if (fs::exists(with(file, kJournal))) keep_also_as(with(kept, kJournal), with(file, kJournal));
    flush_folder_of(kept);
    return kept;
}

}  // namespace

std::optional<fs::path> go_back_to_copy(const WorkspaceFile& workspace, const fs::path& copy) {
    if (fs::exists(with(copy, kJournal)))
        throw Error(fmt::format("{} is no copy: its newest rows lie in the file {} beside it", copy.string(),
                                with(copy, kJournal).filename().string()));
    // The file may be a link to another disk.
    const auto file = fs::weakly_canonical(workspace.path);
    fs::create_directories(file.parent_path());
    TemporaryFile next(file);
    append_file(next, copy);
    try {
        check_copy(next.path(), workspace.key_hex);
    } catch (const Error& error) {
        throw Error(fmt::format("{} is no whole copy of this workspace: {}", copy.string(), error.what()));
    }
    std::optional<fs::path> kept;
    if (fs::exists(file)) {
        fold_journal(workspace);
        kept = keep_workspace(file);
    }
    // A journal that stays would mix its rows into the copy.
    for (const auto* ending : {kJournal, kJournalIndex}) fs::remove(with(file, ending));
    next.keep_as(file);
    return kept;
}

}  // namespace tavro
