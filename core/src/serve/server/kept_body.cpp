#include "server/kept_body.h"

#include <spdlog/spdlog.h>

#include <algorithm>

#include "base/error.h"

namespace tavro {

namespace {

// No larger than this, a body is refused only where the disk is really full.
constexpr std::int64_t kSmallBody = 512 << 10;

std::filesystem::space_info space_in(const std::filesystem::path& folder) {
    std::error_code unknown;
    const auto space = std::filesystem::space(folder, unknown);
    return unknown ? std::filesystem::space_info{0, 0, 0} : space;
}

}  // namespace

BodyRoom::BodyRoom(const std::filesystem::path& folder, const DiskReserve& reserve)
    : files_(folder / "request-body"),
      reserve_(reserve),
      capacity_(static_cast<std::int64_t>(space_in(folder).capacity)) {
    remove_leftovers(files_);
}

void BodyRoom::look_at_disk() {
    const auto free = space_in(files_.parent_path()).available, for_journal = reserve_.for_journal();
    everything_else_.force(capacity_ - static_cast<std::int64_t>(free - std::min(free, for_journal)) - held_);
}

std::string BodyRoom::refusal(std::int64_t own) const {
    if (held_ > own) return "the server's disk has no room for this beside what is being sent already: try again later";
    return "the server's disk is nearly full, and has no room for this. A person can delete old copies in the folder "
           "backups/, and `table_drop` frees a table's room.";
}

void KeptBody::append(std::string_view piece) {
    const auto before = share_.held(), size = before + static_cast<std::int64_t>(piece.size());
    room_.look_at_disk();
    if (size <= kSmallBody) {
        share_.force(size);
    } else if (!share_.resize(size)) {
        throw Error(room_.refusal(before));
    }
    room_.held_ += size - before;
    try {
        if (!file_) file_.emplace(room_.files_);
        file_->append(piece);
    } catch (const Error& error) {
        spdlog::error("the body of a request is not received: {}", error.what());
        throw Error("the server's disk does not take what you send: try again later");
    }
}

}  // namespace tavro
