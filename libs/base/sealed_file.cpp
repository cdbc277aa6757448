/*
 * Keeps appended bytes encrypted on the disk and gives them back piece by piece. Each append seals
 * its bytes as one AES-GCM piece and writes it behind the last one. `pieces_` remembers the plain
 * sizes, from which read works out where each piece ends and which nonce it has, so the order of
 * that list must match the file.
 */
#include "base/sealed_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/crypto.h"
#include "base/error.h"

namespace tavro {

namespace {

constexpr std::size_t kKeyBytes = 32, kNonceBytes = 12, kTagBytes = 16;

[[noreturn]] void fail(std::string_view action) {
    throw Error(fmt::format("cannot {} a sealed file: {}", action, std::strerror(errno)));
}

// `named` has to live until the path has been opened; from then on the descriptor alone leads to
// the file.
Descriptor nameless_file(const std::filesystem::path& beside) {
    const TemporaryFile named(beside);
    Descriptor file(::open(named.path().c_str(), O_RDWR | O_CLOEXEC));
    if (!file) fail("open");
    return file;
}

// The key belongs to one file, so the number of a piece is a nonce that comes only once.
std::string nonce_of(std::size_t piece) {
    std::string nonce(kNonceBytes, '\0');
    std::memcpy(nonce.data(), &piece, sizeof piece);
    return nonce;
}

}  // namespace

SealedFile::SealedFile(const std::filesystem::path& beside)
    : file_(nameless_file(beside)), key_(random_bytes(kKeyBytes)) {}

void SealedFile::append(std::string_view bytes) {
    if (bytes.empty()) return;
    // The count before push_back is the number of this piece, the same index that read passes to
    // nonce_of.
    const auto sealed = aes_gcm_seal({key_, nonce_of(pieces_.size())}, bytes);
    pieces_.push_back(bytes.size());
    size_ += bytes.size();
    for (std::string_view rest = sealed; !rest.empty();) {
        const auto written = ::write(file_.number(), rest.data(), rest.size());
        if (written < 0 && errno != EINTR) fail("write");
        // A write may take only a part, so the loop goes on with the rest; after an interruption
        // it tries again.
        if (written > 0) rest.remove_prefix(static_cast<std::size_t>(written));
    }
}

void SealedFile::read(const std::function<void(std::string_view piece)>& take) const {
    off_t place = 0;
    std::string sealed;
    for (std::size_t piece = 0; piece < pieces_.size(); ++piece) {
        sealed.resize(pieces_[piece] + kTagBytes);
        for (std::size_t done = 0; done < sealed.size();) {
            // pread leaves the file's own offset alone, so a later append still writes at the end.
            const auto size = ::pread(file_.number(), sealed.data() + done, sealed.size() - done, place);
            if (size < 0 && errno != EINTR) fail("read");
            if (size == 0) throw Error("a sealed file was cut");
            if (size < 0) continue;
            done += static_cast<std::size_t>(size);
            place += size;
        }
        // A piece reaches `take` only after its tag has been checked, but pieces before a damaged
        // one have been handed out by then.
        const auto plain = aes_gcm_open({key_, nonce_of(piece)}, sealed);
        if (!plain) throw Error("a sealed file was changed");
        take(*plain);
    }
}

std::string SealedFile::whole() const {
    std::string bytes;
    bytes.reserve(size_);
    read([&](std::string_view piece) { bytes += piece; });
    return bytes;
}

}  // namespace tavro
