#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "hub/recording.h"

namespace tavro {

// Puts "{{secret:<name>}}" in place of the values of a vault, also as an address or a JSON text writes them. It goes
// through a text once and takes the longest value that begins at a place. Placeholders in the text stay as they are.
// Mask a text before cutting or quoting it.
class VaultMask {
  public:
    explicit VaultMask(const Vault& vault);

    std::string masked(std::string_view text) const { return masked(text, false); }
    // Also masks the beginning of a value whose rest was cut off.
    std::string masked(const Excerpt& excerpt) const { return masked(excerpt.text, excerpt.cut); }

  private:
    struct Form {
        std::string text, placeholder;
    };

    void add(const std::string& name, const std::string& value);
    std::string masked(std::string_view text, bool cut) const;
    const Form* form_at(std::string_view rest, bool cut) const;

    std::vector<Form> forms_;  // by their first six bytes, then the longest first
};

}  // namespace tavro
