/*
 * Makes a connection code out of a free label and looks up how a code is spelled in the store,
 * where letter case does not count.
 */
#include "connections/connection_code.h"

#include <re2/re2.h>
#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

#include "base/text.h"
#include "connections/connections.h"

namespace tavro {

namespace {

constexpr std::pair<std::string_view, std::string_view> kLigatures[] = {
    {"œ", "oe"}, {"Œ", "OE"}, {"æ", "ae"}, {"ß", "ss"}};

// NFD splits an accented letter into its base letter and combining marks, which the pattern then
// deletes. The listed ligatures have no such decomposition, so a table replaces them.
std::string without_accents(std::string_view text) {
    UErrorCode status = U_ZERO_ERROR;
    std::string plain;
    icu::StringByteSink<std::string> sink(&plain);
    icu::Normalizer2::getNFDInstance(status)->normalizeUTF8(0, text, sink, nullptr, status);
    RE2::GlobalReplace(&plain, R"([\x{300}-\x{36F}])", "");
    for (const auto& [ligature, letters] : kLigatures) plain = replace_all(plain, ligature, letters);
    return plain;
}

}  // namespace

std::string code_of_label(std::string_view label) {
    auto code = without_accents(label);
    RE2::GlobalReplace(&code, "[^A-Za-z0-9]+", "_");
    // The cut can end on an underscore, so the trailing one is removed only afterwards.
    code = code.substr(code.starts_with('_') ? 1 : 0, kLongestConnectionCode);
    if (code.ends_with('_')) code.pop_back();
    return code;
}

std::string code_as_stored(db::Connection& db, std::string_view connector, std::string_view code) {
    for (const auto& stored : stored_connections(db, connector))
        if (ascii_lower(stored.code) == ascii_lower(code)) return stored.code;
    return std::string(code);
}

}  // namespace tavro
