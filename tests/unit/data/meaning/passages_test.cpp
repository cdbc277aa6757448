/*
 * Checks how split_passages() cuts a text into passages, either by windows of words or by the
 * speaker and time marks of a transcript. `cut` writes each passage as one string, with "-" for an
 * absent speaker or time, and checks on the way that its hash is that of the text it points to.
 */
#include "meaning/passages.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace tavro {
namespace {

using testing::ElementsAre;
using Texts = std::vector<std::string>;

// Each passage as "speaker|time|text".
Texts cut(std::string_view text, std::string_view speaker = "", std::string_view time = "") {
    Texts told;
    for (const auto& passage : split_passages(text, speaker, time)) {
        EXPECT_EQ(passage.hash, passage_hash(passage.text_in(text)));
        told.push_back(fmt::format("{}|{}|{}", passage.speaker.value_or("-"), passage.t_start.value_or("-"),
                                   passage.text_in(text)));
    }
    return told;
}

std::string words(int first, int end) {
    std::string text;
    // The é takes two bytes, so a mix-up of byte and character offsets would show in the texts.
    for (int word = first; word < end; ++word) text += fmt::format("{}é{}", word == first ? "" : " ", word);
    return text;
}

TEST(Passages, AreWindowsOfWordsThatOverlap) {
    const auto window = [](int first, int end) { return "-|-|" + words(first, end); };
    EXPECT_THAT(cut(words(0, 64)), ElementsAre(window(0, 64)));
    // A window has 64 words and the next starts 52 further on, sharing 12. The second one, from
    // 52, reaches up to 116, so word 117 opens a third at 104.
    EXPECT_THAT(cut(words(0, 65)), ElementsAre(window(0, 64), window(52, 65)));
    EXPECT_THAT(cut(words(0, 116)), ElementsAre(window(0, 64), window(52, 116)));
    EXPECT_THAT(cut(words(0, 117)), ElementsAre(window(0, 64), window(52, 116), window(104, 117)));
    EXPECT_EQ(passage_hash("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST(Passages, FollowTheMarksOfATranscript) {
    // 41 characters in 42 bytes, still accepted as a name; with one letter more the line counts as
    // plain text.
    const std::string longest_name = "A" + std::string(39, 'b') + "é";
    for (const auto& [text, expected] : std::vector<std::pair<std::string, Texts>>{
             {"", {}},
             {" \t\n\u00A0\u3000", {}},
             {"\u2003Zoë dit\n bonjour\u0085", {"-|-|Zoë dit\n bonjour"}},
             {"[00:01] Ann: Good morning\nBob: Hi\n", {"Ann|00:01|Good morning", "Bob|-|Hi"}},
             {"intro\n\u00A0[1:02:03]\u2003Ann Lee :\nfirst\nann: second",
              {"-|-|intro", "Ann Lee|1:02:03|first\nann: second"}},
             {" \nAnn:\nBob: Hi\nCleo:", {"Bob|-|Hi"}},
             {"Refund at 10:30", {"-|-|Refund at 10:30"}},
             {"Ann: Hi\nSee https://tavro.example", {"Ann|-|Hi\nSee https://tavro.example"}},
             {"[123:45] Ann: no mark", {"-|-|[123:45] Ann: no mark"}},
             {longest_name + ": hi", {longest_name + "|-|hi"}},
             {longest_name + "c: hi", {"-|-|" + longest_name + "c: hi"}},
             {std::string("Ann: a\0b \xFF", 10), {std::string("Ann|-|a\0b \xFF", 11)}},
         })
        EXPECT_EQ(cut(text), expected) << text;
}

// One value from the row is enough to switch the marks off: "Bob:" stays in the text, and the
// value that was not given stays empty.
TEST(Passages, ReadNoMarksWhenTheRowNamesItsSpeakerOrTime) {
    EXPECT_THAT(cut("Bob: Hi", "Ann", ""), ElementsAre("Ann|-|Bob: Hi"));
    EXPECT_THAT(cut("Bob: Hi", "", "noon"), ElementsAre("-|noon|Bob: Hi"));
}

}  // namespace
}  // namespace tavro
