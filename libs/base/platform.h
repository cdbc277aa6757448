#pragma once

#include <spawn.h>

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string>

// The calls that differ between Linux and macOS.
namespace tavro::platform {

// The reading and the writing end, both closed when a program is started. Fails with the system's reason.
std::array<int, 2> make_pipe();

// Keeps every descriptor from this one on from a child. Must be the last of its file actions. Gives the flags that the
// child's attributes need for it.
short close_descriptors_from(int first, posix_spawn_file_actions_t& actions);

// Gives each of two files or folders the other's name, in one step. Fails with the system's reason.
void exchange_paths(const std::filesystem::path& a, const std::filesystem::path& b);

// Makes the open file so long, with room on the disk for all of it. False when there is none, and the file is then
// empty.
bool allocate(int file, std::uintmax_t length);

// The file of the running program; empty when the system does not tell it.
std::filesystem::path program_path();

// How long the machine has been running, its sleep included. Nobody can set this clock. It begins anew whenever the
// machine starts, so it tells the time between two moments of the same run only.
struct Uptime {
    std::string run;  // a name that no other run has; empty when the system tells none
    std::chrono::seconds time;
};
Uptime uptime();

// The areas from which the allocator serves all threads.
struct MemoryAreas {
    int count;
    int largest_block;  // a larger one goes back to the system as soon as it is freed
    int kept;           // of what is freed at an area's end, so that the next block there costs nothing
};
void set_memory_areas(const MemoryAreas& areas);
// Gives the system all the freed memory that the allocator keeps. It takes long, so call it after large work only.
void return_freed_memory();

// Lets this process open as many descriptors as the system allows it, and gives that number.
std::size_t raise_descriptor_limit();

// Makes the system write no core file when this process, or one that it starts, crashes.
void write_no_core();
// For a process that holds keys: no core file, and no other process of the same user reads its memory or its
// environment. A build with sanitizers, which look into themselves from outside, stays open to both.
void guard_memory();

// The bytes that the allocator set aside for a block.
std::size_t allocated_size(const void* block);

}  // namespace tavro::platform
