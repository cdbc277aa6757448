#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace tavro {

// Puts "***" in place of secret texts. Secrets that overlap, or of which one holds another, become one "***". Mask a
// text before cutting it, or half a secret stays readable.
class SecretMask {
  public:
    // Hides the secret and the forms that it takes in an address or a header. One of 5 bytes or fewer is left alone.
    void add(std::string_view secret);
    // True when adding the secret would change nothing.
    bool covers(std::string_view secret) const;

    // Gives only the first `limit` bytes of the text. A secret that begins in them is masked whole, provided that the
    // text goes on for `longest()` bytes.
    std::string masked(std::string_view text, std::size_t limit = std::string_view::npos) const;
    std::size_t longest() const;

    // Masks the texts and member names at every depth. True when there was a secret in them.
    bool mask_json(Json& value) const;

  private:
    bool occurs_in(std::string_view text) const;
    void mask_names(Json& object) const;

    std::vector<std::string> hidden_;
};

}  // namespace tavro
