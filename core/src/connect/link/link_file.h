#pragma once

#include <filesystem>
#include <functional>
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
class LinkFile {
  public:
    LinkFile(const std::filesystem::path& data_dir, std::string_view master_key);

    // A file that is missing, cut, altered or made under another key reads as the empty object. Never waits.
    Json read() const;

    // Reads, edits and writes under one lock. An object that the edit left alone is not written.
    void change(const std::function<void(Json&)>& edit);
    void remove();

  private:
    const std::filesystem::path path_;
    const Digest key_;
    std::mutex mutex_;
};

}  // namespace tavro
