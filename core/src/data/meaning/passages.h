#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tavro {

// A stretch of one row's text. It is stored as a range and never as a copy; its hash tells whether the row still has
// it.
struct Passage {
    std::string hash;
    std::optional<std::string> speaker;
    std::optional<std::string> t_start;
    std::size_t b0 = 0;  // its first byte
    std::size_t b1 = 0;  // the byte after its last

    std::string_view text_in(std::string_view row_text) const { return row_text.substr(b0, b1 - b0); }
    bool operator==(const Passage&) const = default;
};

// Cuts a text into passages of at most 64 words, each overlapping the last by 12, in the text's order. When speaker and
// time are both empty, the text is read as a transcript: a line that begins like "[12:34] Ann: " or "Ann: " names
// the time and the speaker of what follows it.
std::vector<Passage> split_passages(std::string_view text, std::string_view speaker, std::string_view time);

// The SHA-256 digest in lower-case hexadecimal.
std::string passage_hash(std::string_view text);

}  // namespace tavro
