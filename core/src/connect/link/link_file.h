#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>

#include "base/crypto.h"
#include "base/json.h"

namespace tavro {

// The file gateway-core.json of the data folder: a nonce of 12 bytes, then a JSON object sealed with AES-256-GCM under
// a key derived from the master key. The object's members:
//
//   client_id, client_base   our registration, and the address of the service that made it
//   refresh                  the refresh token; without one, nobody is signed in
//   access, access_exp       the access token, and the Unix time at which it expires
//   email                    the account's address
//   workspaces               the account's workspaces, as the service last listed them
class LinkFile {
  public:
    LinkFile(const std::filesystem::path& data_dir, std::string_view master_key);

    // A file that is missing, cut, altered or made under another key reads as the empty object. Never waits.
    Json read() const;

    // Reads, edits and writes under one lock. An object that the edit left alone is not written.
    void change(const std::function<void(Json&)>& edit);

    // The same for what nobody can get a second time. When it cannot be written, it is kept in memory, read from there,
    // and written by the next change or `write_kept` that can. Neither fails.
    void change_or_keep(const std::function<void(Json&)>& edit);
    void write_kept();
    void remove();

  private:
    const std::filesystem::path path_;
    const Digest key_;
    void change(const std::function<void(Json&)>& edit, void (LinkFile::*save)(const Json&));
    void write(const Json& value);
    void write_or_keep(const Json& value);

    std::mutex mutex_;
    std::atomic<std::shared_ptr<const Json>> kept_;
};

}  // namespace tavro
