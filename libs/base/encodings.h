#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tavro {

// A text whose bytes came without the name of their encoding, as UTF-8 without a byte order mark.
struct DecodedText {
    struct Reading {
        std::string encoding;
        std::string line;
    };

    std::string text;
    std::string encoding;  // "utf-8", "utf-16", "windows-1250" ...; "latin-1" stands for Windows-1252 too
    // Where other encodings fit about as well: how one line reads in the chosen one, and then in each of the others.
    std::vector<Reading> readings = {};
};

// What the bytes hold tells their encoding. One that the caller names is taken for whatever is not Unicode. Where
// several fit about as well, that of earlier texts from the same source is taken. Refuses a name that means no
// encoding.
DecodedText decode_text(std::string bytes, std::string_view encoding = {}, std::string_view earlier = {});

}  // namespace tavro
