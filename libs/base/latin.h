#pragma once

#include <string>
#include <string_view>

namespace tavro {

// The text in ASCII letters, as far as that is possible: "Сумма" becomes "Summa". Other characters stay.
std::string latin_letters(std::string_view text);

}  // namespace tavro
