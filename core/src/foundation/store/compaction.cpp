#include "store/compaction.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include "store/attached_file.h"
#include "store/layout.h"

namespace tavro {

namespace {

namespace fs = std::filesystem;

constexpr std::chrono::minutes kQuietTime{10};
// The writer is held from the first of these steps to the last, and somebody may ask for it between two of them.
constexpr int kPagesInAStep = 2000, kStepsBetweenLooks = 10'000;

struct Pages {
    std::int64_t all, free, size;

    explicit Pages(db::Connection& db)
        : all(db.count("PRAGMA page_count")),
          free(db.count("PRAGMA freelist_count")),
          size(db.count("PRAGMA page_size")) {}

    bool worth_compacting() const { return 3 * free > all; }
    std::uintmax_t free_bytes() const { return static_cast<std::uintmax_t>(free * size); }
    std::uintmax_t used_bytes() const { return static_cast<std::uintmax_t>((all - free) * size); }
};

// The copy goes into the file, and from there through the journal.
bool has_room(const fs::path& folder, const Pages& pages) {
    return fs::space(folder).available > 2 * pages.used_bytes();
}

// A file of its own, which is removed when this goes. Its name is always the same, so that the next one removes what a
// killed process left.
struct CompactCopy {
    explicit CompactCopy(const Store& store) : file(store.file().string() + ".compact") { remove_copy(file); }
    ~CompactCopy() { remove_copy(file); }
    CompactCopy(const CompactCopy&) = delete;

    const fs::path file;
};

// Puts the compact copy in place of what the workspace's file holds. Readers go on with what they see.
bool take_over(WriterLock& writer, db::Connection& copy) {
    const std::unique_ptr<sqlite3_backup, decltype(&sqlite3_backup_finish)> transfer(
        sqlite3_backup_init(writer.db().handle(), "main", copy.handle(), "main"), sqlite3_backup_finish);
    if (!transfer) throw db::Error(sqlite3_errmsg(writer.db().handle()), sqlite3_errcode(writer.db().handle()));
    while (!writer.wanted()) {
        const auto result = sqlite3_backup_step(transfer.get(), kPagesInAStep);
        if (result == SQLITE_DONE) return true;
        if (result != SQLITE_OK) throw db::Error(sqlite3_errstr(result), result);
    }
    return false;
}

// False when somebody asked for the writer meanwhile.
bool write_anew(Store& store, WriterLock& writer, const CompactCopy& copy) {
    auto& db = writer.db();
    db.set_progress(kStepsBetweenLooks, [&] { return writer.wanted(); });
    try {
        db.run("VACUUM INTO ?", copy.file.string());
        db.clear_progress();
    } catch (const db::Error& error) {
        db.clear_progress();
        if (error.primary_code() == SQLITE_INTERRUPT) return false;
        throw;
    }
    auto compact = db::Connection::reader(copy.file);
    apply_key(compact, store.key_hex());
    if (!take_over(writer, compact)) return false;
    store.fold_journal_next();
    return true;
}

}  // namespace

bool compact_store(Store& store) {
    // Whoever reads goes on, and what is recorded of reads waits.
    WriterLock writer(store, "system");
    const Pages pages(writer.db());
    const CompactCopy copy(store);
    if (!pages.worth_compacting()) return false;
    writer.use_reserve();
    if (!has_room(store.file().parent_path(), pages)) return false;
    if (!write_anew(store, writer, copy)) return false;
    spdlog::info("the file of workspace '{}' gives {} MB back", store.workspace(), pages.free_bytes() / 1'000'000);
    return true;
}

void rewrite_store(Store& store) {
    WriterLock writer(store, "system");
    const Pages pages(writer.db());
    const CompactCopy copy(store);
    if (!has_room(store.file().parent_path(), pages))
        throw Error(
            fmt::format("the disk has no room to write the workspace's file anew, which takes {} MB for a while",
                        2 * pages.used_bytes() / 1'000'000 + 1));
    if (!write_anew(store, writer, copy)) throw Error("somebody else writes the workspace");
}

void compact_when_quiet(Store& store, std::chrono::steady_clock::time_point now) {
    if (now - store.last_write() < kQuietTime) return;
    try {
        // Looking counts as a write, so the next look comes only after another quiet time.
        compact_store(store);
    } catch (const std::exception& error) {
        spdlog::warn("the file of workspace '{}' keeps its free pages: {}", store.workspace(), error.what());
    }
}

}  // namespace tavro
