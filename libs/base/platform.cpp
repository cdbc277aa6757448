#include "base/platform.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>

#include "base/error.h"
#include "base/files.h"
#include "base/text.h"

#ifdef __APPLE__
#include <libproc.h>
#include <malloc/malloc.h>
#include <sys/sysctl.h>
#else
#include <malloc.h>
#include <sys/prctl.h>
#endif

namespace tavro::platform {

namespace {

std::chrono::seconds time_of(clockid_t clock) {
    timespec time{};
    ::clock_gettime(clock, &time);
    return std::chrono::seconds(time.tv_sec);
}

}  // namespace

#ifdef __APPLE__

std::array<int, 2> make_pipe() {
    std::array<int, 2> ends;
    if (::pipe(ends.data()) != 0) throw Error(std::strerror(errno));
    for (const int end : ends) ::fcntl(end, F_SETFD, FD_CLOEXEC);
    return ends;
}

short close_descriptors_from(int, posix_spawn_file_actions_t&) { return POSIX_SPAWN_CLOEXEC_DEFAULT; }

void exchange_paths(const std::filesystem::path& a, const std::filesystem::path& b) {
    if (::renamex_np(a.c_str(), b.c_str(), RENAME_SWAP) != 0) throw Error(std::strerror(errno));
}

bool allocate(int file, std::uintmax_t length) {
    const auto size = static_cast<off_t>(length);
    if (::ftruncate(file, 0) != 0) return false;
    fstore_t room{F_ALLOCATEALL, F_PEOFPOSMODE, 0, size, 0};
    return size == 0 || (::fcntl(file, F_PREALLOCATE, &room) == 0 && ::ftruncate(file, size) == 0);
}

std::filesystem::path program_path() {
    char path[PROC_PIDPATHINFO_MAXSIZE];
    return ::proc_pidpath(::getpid(), path, sizeof path) > 0 ? path : "";
}

Uptime uptime() {
    char run[64] = {};
    std::size_t size = sizeof run - 1;
    ::sysctlbyname("kern.bootsessionuuid", run, &size, nullptr, 0);
    return {run, time_of(CLOCK_MONOTONIC)};
}

// This system's allocator needs no advice.
void set_memory_areas(const MemoryAreas&) {}

void return_freed_memory() { ::malloc_zone_pressure_relief(nullptr, 0); }

void guard_memory() { write_no_core(); }

std::size_t allocated_size(const void* block) { return ::malloc_size(block); }

#else

std::array<int, 2> make_pipe() {
    std::array<int, 2> ends;
    if (::pipe2(ends.data(), O_CLOEXEC) != 0) throw Error(std::strerror(errno));
    return ends;
}

short close_descriptors_from(int first, posix_spawn_file_actions_t& actions) {
    if (const int error = ::posix_spawn_file_actions_addclosefrom_np(&actions, first))
        throw Error(std::strerror(error));
    return 0;
}

void exchange_paths(const std::filesystem::path& a, const std::filesystem::path& b) {
    if (::renameat2(AT_FDCWD, a.c_str(), AT_FDCWD, b.c_str(), RENAME_EXCHANGE) != 0) throw Error(std::strerror(errno));
}

bool allocate(int file, std::uintmax_t length) {
    if (::ftruncate(file, 0) != 0) return false;
    if (length == 0 || ::posix_fallocate(file, 0, static_cast<off_t>(length)) == 0) return true;
    // Some file systems keep the part for which there was room.
    return ::ftruncate(file, 0) != 0 && false;
}

namespace {

// An update replaces the file of a running program. The link then names one that is gone.
const std::filesystem::path kPathAtStart = [] {
    std::error_code unknown;
    return std::filesystem::read_symlink("/proc/self/exe", unknown);
}();

}  // namespace

std::filesystem::path program_path() { return kPathAtStart; }

Uptime uptime() {
    return {std::string(trim(read_if_present("/proc/sys/kernel/random/boot_id").value_or(""))),
            time_of(CLOCK_BOOTTIME)};
}

void set_memory_areas(const MemoryAreas& areas) {
    ::mallopt(M_ARENA_MAX, areas.count);
    ::mallopt(M_MMAP_THRESHOLD, areas.largest_block);
    ::mallopt(M_TRIM_THRESHOLD, areas.kept);
}

void return_freed_memory() { ::malloc_trim(0); }

void guard_memory() {
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    if (::prctl(PR_SET_DUMPABLE, 0) != 0) throw Error(std::strerror(errno));
#endif
}

std::size_t allocated_size(const void* block) { return ::malloc_usable_size(const_cast<void*>(block)); }

#endif

void write_no_core() {
    rlimit limit;
    if (::getrlimit(RLIMIT_CORE, &limit) != 0) throw Error(std::strerror(errno));
    // No core fits into one byte. Where Linux hands cores to a program, it does so also when the limit is 0.
    limit.rlim_cur = std::min<rlim_t>(limit.rlim_max, 1);
    if (::setrlimit(RLIMIT_CORE, &limit) != 0) throw Error(std::strerror(errno));
}

std::size_t raise_descriptor_limit() {
    rlimit limit;
    if (::getrlimit(RLIMIT_NOFILE, &limit) != 0) throw Error(std::strerror(errno));
    // macOS calls its hard limit infinite, and refuses a soft one above what its kernel allows a process.
    for (rlimit raised{limit.rlim_max, limit.rlim_max}; raised.rlim_cur > limit.rlim_cur; raised.rlim_cur /= 2)
        if (::setrlimit(RLIMIT_NOFILE, &raised) == 0) return raised.rlim_cur;
    return limit.rlim_cur;
}

}  // namespace tavro::platform
