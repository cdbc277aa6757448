#include "store/backups.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <functional>
#include <vector>

#include "base/files.h"
#include "base/platform.h"
#include "base/text.h"
#include "base/time.h"
#include "store/attached_file.h"

namespace tavro {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t kDailyKept = 14;
constexpr std::size_t kViewCopiesKept = 14;
constexpr std::string_view kBeforeDrop = "before-drop-";
constexpr std::string_view kOfView = "-view";
constexpr auto kDailyAge = std::chrono::seconds(86'401);
constexpr std::chrono::minutes kFirstPause{1}, kLongestPause{240};

fs::path backup_folder(const Store& store) { return store.data_dir() / "backups" / store.workspace(); }

// "20250102T030405006"
std::string file_time_text(Clock::time_point time) {
    const auto millis = std::chrono::duration_cast<std::chrono::milliseconds>(time.time_since_epoch()).count() % 1000;
    auto text = utc_text(time);
    std::erase_if(text, [](char c) { return c == '-' || c == ':'; });
    text[8] = 'T';
    return fmt::format("{}{:03}", text, millis);
}

// A copy that does not fit would first take the disk's last space from everybody else.
void require_space(db::Connection& db, const fs::path& folder) {
    const auto needed = copy_size(db);
    const auto free = fs::space(folder).available;
    constexpr std::uintmax_t kMegabyte = 1'000'000;
    if (free < needed)
        throw Error(fmt::format("backup failed: the copy needs {} MB, and the disk has {} MB left",
                                needed / kMegabyte + 1, free / kMegabyte));
}

void telling_failure(const std::function<void()>& step) {
    try {
        step();
    } catch (const db::Error& failure) {
        throw Error("backup failed: " + failure.message());
    } catch (const fs::filesystem_error& failure) {
        throw Error("backup failed: " + failure.code().message());
    }
}

std::vector<fs::path> sorted_entries(const fs::path& folder) {
    std::vector<fs::path> entries;
    std::error_code error;
    for (fs::directory_iterator it(folder, error), end; !error && it != end; it.increment(error))
        entries.push_back(it->path());
    std::ranges::sort(entries, {}, [](const fs::path& path) { return path.filename().string(); });
    return entries;
}

// "before-drop-<view>-view-<time>.db", while that of a table is "before-drop-<table>-<time>.db". No name of either has
// a hyphen.
bool precedes_view_drop(std::string_view name) {
    if (!name.starts_with(kBeforeDrop)) return false;
    name.remove_prefix(kBeforeDrop.size());
    return name.substr(0, name.rfind('-')).ends_with(kOfView);
}

// Removes the copies made before a view was dropped, except the newest ones.
void prune_view_copies(const Store& store, std::size_t keep) {
    std::vector<std::pair<fs::file_time_type, fs::path>> copies;
    for (const auto& path : sorted_entries(backup_folder(store))) {
        std::error_code error;
        const auto time = fs::last_write_time(path, error);
        if (!error && precedes_view_drop(path.filename().string())) copies.emplace_back(time, path);
    }
    std::ranges::sort(copies, std::greater());
    for (std::size_t i = keep; i < copies.size(); ++i) remove_if_present(copies[i].second);
}

}  // namespace

// The unfinished copy is written outside the backup folder, so that it never passes for today's backup. Its name is
// always the same, so that the next backup removes what a killed process left.
BackupCopy::BackupCopy(const Store& store, std::unique_lock<std::mutex> turn)
    : store_(store),
      turn_(std::move(turn)),
      folder_(backup_folder(store)),
      part_(folder_.parent_path() / fmt::format(".{}.part", folder_.filename().string())) {}

BackupCopy::~BackupCopy() {
    copy_.reset();
    if (turn_) remove_copy(part_);
}

void BackupCopy::begin() {
    std::error_code error;
    fs::create_directories(folder_, error);
    if (error) throw Error(fmt::format("backup folder: {}", error.message()));
    remove_copy(part_);
    telling_failure([&] {
        db_ = store_.open_for_copy();
        require_space(*db_, folder_);
        copy_.emplace(*db_, part_, store_.key_hex());
    });
}

fs::path BackupCopy::finish(std::string_view kind) {
    Clock::time_point time;
    const auto file = [&] { return folder_ / fmt::format("{}-{}.db", kind, file_time_text(time)); };
    telling_failure([&] {
        copy_->write();
        copy_.reset();
        db_.reset();
        time = Clock::now();
        while (fs::exists(file())) time += std::chrono::milliseconds(1);
        fs::rename(part_, file());
    });
    turn_.unlock();
    platform::return_freed_memory();
    return file();
}

fs::path make_backup(const Store& store, std::string_view kind) {
    BackupCopy copy(store);
    copy.begin();
    return copy.finish(kind);
}

fs::path backup_before_view_drop(const Store& store, std::string_view view) {
    auto file = make_backup(store, fmt::format("{}{}{}", kBeforeDrop, view, kOfView));
    prune_view_copies(store, kViewCopiesKept);
    return file;
}

std::optional<Backup> last_backup(const Store& store) {
    std::optional<Backup> newest;
    const auto now = fs::file_time_type::clock::now();
    for (const auto& path : sorted_entries(backup_folder(store))) {
        std::error_code error;
        // A copy of a time to come was made while the clock stood ahead, and nobody knows when.
        const auto written = fs::last_write_time(path, error);
        const auto time = written > now ? fs::file_time_type::min() : written;
        // The entries come in the order of their names, so the greater name wins among equal times.
        if (!error && (!newest || time >= newest->time)) newest = {clean_utf8(path.filename().string()), time};
    }
    return newest;
}

void prune_daily_backups(const Store& store, std::size_t keep) {
    auto daily = sorted_entries(backup_folder(store));
    std::erase_if(daily, [](const fs::path& path) { return !path.filename().string().starts_with("daily-"); });
    for (std::size_t i = keep; i < daily.size(); ++i) remove_if_present(daily[i - keep]);
}

void DailyBackups::make_due(Store& store, Time now) {
    // A copy that is under way will do for today, and the next tick sees it.
    std::unique_lock turn(store.backup_turn(), std::try_to_lock);
    if (!turn) return;
    const auto& workspace = store.workspace();
    const auto newest = last_backup(store);
    const bool due = !newest || newest->time < fs::file_time_type::clock::now() - kDailyAge;
    {
        const std::lock_guard lock(mutex_);
        const auto failed = failures_.find(workspace);
        if (!due && failed != failures_.end()) failures_.erase(failed);
        if (!due || (failed != failures_.end() && now < failed->second.next_try)) return;
    }
    try {
        BackupCopy copy(store, std::move(turn));
        copy.begin();
        copy.finish("daily");
        const std::lock_guard lock(mutex_);
        failures_.erase(workspace);
    } catch (const Error& error) {
        const auto pause = add_failure(workspace, error.what(), now);
        spdlog::error("the daily backup of '{}' will be tried again in {} min: {}", workspace, pause.count(),
                      error.what());
    }
    prune_daily_backups(store, kDailyKept);
}

std::chrono::minutes DailyBackups::add_failure(const std::string& workspace, std::string reason, Time now) {
    const std::lock_guard lock(mutex_);
    auto& failure = failures_.try_emplace(workspace, Failure{GrowingPause(kFirstPause, kLongestPause)}).first->second;
    const auto pause = failure.pause.take();
    failure.reason = std::move(reason);
    failure.next_try = now + pause;
    return std::chrono::duration_cast<std::chrono::minutes>(pause);
}

std::optional<std::string> DailyBackups::failure(const Store& store) const {
    const std::lock_guard lock(mutex_);
    const auto found = failures_.find(store.workspace());
    return found == failures_.end() ? std::nullopt : std::optional(found->second.reason);
}

}  // namespace tavro
