#pragma once

#include <cstdint>
#include <filesystem>
#include <mutex>

namespace tavro {

// Room on the disk for writes that free some, such as a DELETE, when the data has filled the disk. The file
// <data>/reserve holds it, and its bytes mean nothing.
class DiskReserve {
  public:
    explicit DiskReserve(const std::filesystem::path& data_dir);

    // Gives the room to the disk until all borrowers have given it back, if the disk has little left.
    void lend();
    void take_back();

    std::uintmax_t whole() const { return whole_; }
    // What stays free beside it for the journals, as far as the data leaves it.
    std::uintmax_t for_journal() const { return whole_ / 4; }
    // Whether the disk has less than a few times the reserve left.
    bool is_needed() const;

    // Takes the room when the disk has plenty, and what a killed process had lent. Whatever somebody frees on a disk
    // that is nearly full is left to them.
    void renew();

  private:
    std::uintmax_t length() const;
    void hold();

    const std::filesystem::path file_;
    const std::uintmax_t whole_;
    std::mutex mutex_;
    int loans_ = 0;
};

}  // namespace tavro
