#pragma once

#include <string>

namespace tavro {

// Appends a finite number in as few digits as read back as the same number: "0.1", "5.0", "1e+30". In some two cases of
// a hundred a sum gets one digit more than it needs. Hashes of stored records are made from these texts, so no text may
// ever change, not even to a better one.
void append_real_text(std::string& text, double number);

}  // namespace tavro
