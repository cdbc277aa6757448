/*
 * Holds JSON objects in memory and mirrors them to files in a folder that one process owns at a
 * time. The folder must be opened first, since each file takes its path from it.
 */
#include "stand_in/state_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>

#include "base/error.h"

namespace tavro::stand_in {

namespace fs = std::filesystem;

StateFolder::StateFolder(fs::path path) : path_(std::move(path)) {
    fs::create_directories(path_);
    fs::permissions(path_, fs::perms::owner_all);
    flush_folder_of(fs::canonical(path_));
    lock_ = Descriptor(::open(path_.c_str(), O_RDONLY | O_CLOEXEC));
    // The lock is not waited for, and it lasts as long as the descriptor in lock_ stays open.
    if (!lock_ || ::flock(lock_.number(), LOCK_EX | LOCK_NB) != 0)
        throw Error(fmt::format("{} is in use by another stand-in", path_.string()));
}

StateFile::StateFile(const StateFolder& folder, std::string_view name)
    : path_(folder.path() / name), value_(Json::object()) {
    // Looking at the link itself makes a dangling link count as present, so it is not taken for an
    // empty store.
    if (!fs::exists(fs::symlink_status(path_))) return;
    auto stored = parse_json(read_file(path_));
    if (!stored || !stored->is_object())
        throw Error(fmt::format("{} is damaged: put back a good copy of it", path_.string()));
    value_ = std::move(*stored);
}

Json StateFile::read() const {
    const std::lock_guard lock(mutex_);
    return value_;
}

void StateFile::change(const std::function<void(Json&)>& edit) {
    const std::lock_guard lock(mutex_);
    // The edit works on a copy, and memory takes it over only after the write has succeeded.
    auto changed = value_;
    edit(changed);
    write_file(path_, json_text(changed));
    value_ = std::move(changed);
}

}  // namespace tavro::stand_in
