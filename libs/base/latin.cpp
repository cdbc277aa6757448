#include "base/latin.h"

#include <unicode/translit.h>

#include <algorithm>
#include <memory>

#include "base/error.h"

namespace tavro {

std::string latin_letters(std::string_view text) {
    if (std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; }))
        return std::string(text);
    UErrorCode code = U_ZERO_ERROR;
    const std::unique_ptr<icu::Transliterator> rules(
        icu::Transliterator::createInstance("Any-Latin; Latin-ASCII", UTRANS_FORWARD, code));
    if (U_FAILURE(code)) throw Error("the system's ICU has no rules for Latin letters");
    auto letters = icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<int>(text.size())));
    rules->transliterate(letters);
    std::string latin;
    return letters.toUTF8String(latin);
}

}  // namespace tavro
