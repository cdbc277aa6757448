#pragma once

#include <atomic>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/memory_shares.h"
#include "base/sealed_file.h"
#include "store/disk_reserve.h"

namespace tavro {

// Where large bodies wait until they are whole: in memory, those of a few slow senders would fill it. A person's may
// take more of the disk as long as this leaves a third as much free as they then hold, and the journals their room.
class BodyRoom {
  public:
    // Their files lie in this folder.
    BodyRoom(const std::filesystem::path& folder, const DiskReserve& reserve);

    // The name beside which they are made.
    const std::filesystem::path& files() const { return files_; }

  private:
    friend class KeptBody;

    // Counts whatever else lies on the disk at this moment.
    void look_at_disk();
    // Why a body that holds so much gets no more.
    std::string refusal(std::int64_t own) const;

    const std::filesystem::path files_;
    const DiskReserve& reserve_;
    const std::int64_t capacity_;
    MemoryShares disk_{capacity_};
    HeldShare everything_else_{disk_, "everything else"};
    std::atomic<std::int64_t> held_ = 0;
};

// One body on the disk. It takes a while to destroy a large one, since that frees the disk.
class KeptBody {
  public:
    KeptBody(BodyRoom& room, std::string_view person) : room_(room), share_(room.disk_, person) {}
    // The body counts until the disk has its room back, or its room would be missing twice meanwhile.
    ~KeptBody() {
        const auto held = share_.held();
        file_.reset();
        share_.force(0);
        room_.held_ -= held;
    }

    // Throws a sentence for the sender when there is no room.
    void append(std::string_view piece);
    // Holds what was appended.
    const SealedFile& file() const { return *file_; }

  private:
    BodyRoom& room_;
    HeldShare share_;
    std::optional<SealedFile> file_;
};

}  // namespace tavro
