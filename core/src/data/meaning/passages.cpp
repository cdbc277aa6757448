#include "meaning/passages.h"

#include <re2/re2.h>

#include <algorithm>
#include <utility>

#include "base/crypto.h"
#include "base/text.h"

namespace tavro {

namespace {

constexpr std::size_t kPassageWords = 64;
constexpr std::size_t kPassageOverlap = 12;

// A part of the row's text, as a view of it, with who says it and when. Each is empty when it is not known.
struct Segment {
    std::string_view text, speaker, time;
};

// The segment that begins after the line's marker and, for now, has no text; absent for a line without a marker.
std::optional<Segment> read_marker(std::string_view line) {
    // The blank after the colon tells a speaker from "at 10:30" and "https://". RE2's own \s and \d know ASCII only.
    static const RE2 marker(
        replace_all(R"(\s*(?:\[(\p{Nd}{1,2}:\p{Nd}{2}(?::\p{Nd}{2})?)\]\s*)?([A-Z][^:\n]{0,40}):(?:\s|$))", R"(\s)",
                    R"([\t-\r\x{85}\p{Z}])"));
    re2::StringPiece rest(line.data(), line.size()), time, speaker;
    if (!RE2::Consume(&rest, marker, &time, &speaker)) return std::nullopt;
    return Segment{.text = {rest.data(), 0},
                   .speaker = trim({speaker.data(), speaker.size()}),
                   .time = {time.data(), time.size()}};
}

std::vector<Segment> transcript_segments(std::string_view text) {
    std::vector<Segment> segments = {{.text = text.substr(0, 0)}};
    while (!text.empty()) {
        const auto line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
        text.remove_prefix(line.size());
        if (const auto marked = read_marker(line)) segments.push_back(*marked);
        segments.back().text = {segments.back().text.data(), line.data() + line.size()};
    }
    return segments;
}

// The runs of characters that are not white space.
std::vector<std::string_view> split_words(std::string_view text) {
    std::vector<std::string_view> words;
    for (bool in_word = false; !text.empty();) {
        const auto character = first_chars(text, 1);
        text.remove_prefix(character.size());
        const bool continues = std::exchange(in_word, !is_blank(character));
        if (!in_word) continue;
        if (!continues) words.push_back(character);
        words.back() = {words.back().data(), text.data()};
    }
    return words;
}

std::optional<std::string> unless_empty(std::string_view text) {
    return text.empty() ? std::nullopt : std::optional<std::string>(text);
}

}  // namespace

std::vector<Passage> split_passages(std::string_view text, std::string_view speaker, std::string_view time) {
    const auto segments =
        speaker.empty() && time.empty() ? transcript_segments(text) : std::vector<Segment>{{text, speaker, time}};
    std::vector<Passage> passages;
    for (const auto& segment : segments) {
        const auto words = split_words(segment.text);
        for (std::size_t first = 0, end = 0; end < words.size(); first += kPassageWords - kPassageOverlap) {
            end = std::min(first + kPassageWords, words.size());
            const std::string_view window(words[first].data(), words[end - 1].data() + words[end - 1].size());
            const auto start = static_cast<std::size_t>(window.data() - text.data());
            passages.push_back({.hash = passage_hash(window),
                                .speaker = unless_empty(segment.speaker),
                                .t_start = unless_empty(segment.time),
                                .b0 = start,
                                .b1 = start + window.size()});
        }
    }
    return passages;
}

std::string passage_hash(std::string_view text) { return hex(sha256(text)); }

}  // namespace tavro
