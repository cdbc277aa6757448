#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

// The way back to the master key that needs no vault: a recovery key, which the person writes down, and the file
// key.recovery, which holds the master key encrypted under it. A file opens only under its workspace's name.
namespace tavro::desktop::recovery {

struct RecoveryKey {
    static RecoveryKey draw();

    std::string bytes;  // 16
};

// 26 symbols of base32 in groups of four.
std::string format(const RecoveryKey& key);
// Takes either case, and hyphens and ASCII white space anywhere. Absent when the text is not a key.
std::optional<RecoveryKey> parse(std::string_view typed);

// The text of a recovery file.
std::string wrap(std::string_view master_key, const RecoveryKey& key, std::string_view workspace);
// The master key; absent when the file does not open, for whatever reason.
std::optional<std::string> unwrap(std::string_view file, const RecoveryKey& key, std::string_view workspace);

enum class ReadFailure { Missing, Rejected };

void write(const std::filesystem::path& folder, std::string_view master_key, const RecoveryKey& key,
           std::string_view workspace);
std::variant<std::string, ReadFailure> read(const std::filesystem::path& folder, const RecoveryKey& key,
                                            std::string_view workspace);
void remove(const std::filesystem::path& folder);

}  // namespace tavro::desktop::recovery
