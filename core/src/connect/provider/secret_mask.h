#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace tavro {

// Puts "***" in place of secret texts, also where some of their characters are escaped as in JSON, HTML or an address.
// Secrets that overlap, or of which one holds another, become one "***". Mask a text before cutting or parsing it.
class SecretMask {
  public:
    // Masking shorter texts would spoil too many records by chance.
    static constexpr std::size_t kShortestSecret = 6;

    // A shorter secret is left alone.
    explicit SecretMask(const std::vector<std::string>& secrets = {});
    void add(std::string_view secret);
    // True when adding the secret would change nothing.
    bool covers(std::string_view secret) const;

    std::string masked(std::string_view text) const;

    // Masks each text and each member's name by itself, and gives those that hold "***" now. Numbers stay as they are:
    // one that is also a secret belongs to a record nearly always.
    std::vector<std::string> mask_json(Json& value) const;

  private:
    void mask_texts(Json& value, std::vector<std::string>& changed) const;

    std::vector<std::string> hidden_;
    std::size_t shortest_ = std::string_view::npos;  // of them
};

}  // namespace tavro
