#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace tavro::desktop {

// A public key of minisign, and the check of what it signed.
class UpdateKey {
  public:
    // Takes the base64 of the key's file, that file's text, or its key line alone. Fails on any other text.
    explicit UpdateKey(std::string_view text);

    // Checks both signatures of a ".minisig" text, that of the file and that of the trusted comment, and gives the
    // comment. Fails unless this key made both.
    std::string verify(const std::filesystem::path& file, std::string_view signature_text) const;

  private:
    std::string id_;
    std::string public_key_;
};

}  // namespace tavro::desktop
