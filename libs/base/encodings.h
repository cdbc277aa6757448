#pragma once

#include <string>
#include <string_view>

namespace tavro {

// A text whose bytes came without the name of their encoding, as UTF-8 without a byte order mark.
struct DecodedText {
    std::string text;
    std::string encoding;  // "utf-8", "utf-16", "windows-1250" ...; "latin-1" stands for Windows-1252 too
    // Where the encoding was assumed, because nothing tells it: the words that show each letter beyond ASCII once, by
    // which a person sees whether it is right.
    std::string assumed_words = {};
    // It is not right, since some of the bytes mean nothing there.
    bool is_open = false;
};

// A byte order mark tells the encoding, and then the caller does, and then a line end in UTF-16. Without any of these,
// the text is UTF-8 if it can be; else that of earlier texts from the same source is assumed, or Windows-1252 where
// there are none. Refuses a name that means no encoding.
DecodedText decode_text(std::string bytes, std::string_view encoding = {}, std::string_view earlier = {});

}  // namespace tavro
