#pragma once

#include <filesystem>
#include <optional>
#include <string>

// For files that need not exist. Neither function fails.
namespace tavro {

// Absent when the file cannot be read.
std::optional<std::string> read_if_present(const std::filesystem::path& file);

// For a file whose remaining does no harm, so a failure is not reported.
void remove_if_present(const std::filesystem::path& file);

}  // namespace tavro
