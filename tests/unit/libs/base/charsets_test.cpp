/*
 * Turns bytes into UTF-8 under many charset names, and checks that unknown names are refused and
 * that damaged input neither breaks the output nor takes long. The cases pin which table a name
 * leads to, since several names mean more than their standard says.
 */
#include "base/charsets.h"

#include <gtest/gtest.h>

#include <random>

#include "base/error.h"
#include "base/text.h"
#include "support/computing_time.h"

namespace tavro {
namespace {

TEST(Charsets, AreThoseOfTheWebAndOfDos) {
    // An empty name and ISO-8859-1 both read as Windows-1252, so \x80 becomes the euro sign. The
    // last row names a charset that is refused below, yet its bytes are valid UTF-8 and come back
    // unchanged.
    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"", "caf\xE9", "café"},
        {"ISO-8859-1", "\x80 \xE9", "€ é"},
        {"utf8", "é", "é"},
        {"x-cp1250", "\xA3\xF3\x64\x9F", "Łódź"},
        {"ISO_8859-2:1987", "\xA3\xF3\x64\xBC", "Łódź"},
        {"x-gbk", "\xC4\xE3", "你"},
        {"ks_c_5601-1987", "\x81\x41\xB0\xA1", "갂가"},
        {"cp850", "\x84\x81", "äü"},
        {"IBM437", "\x84\x81", "äü"},
        {"shift_jis", "\x93\xFA\x96\x7B", "日本"},
        {"utf-16", std::string("\xE9\0", 2), "é"},
        {"koi8-u", "\xCB\xC9\xA7\xD7", "київ"},
        {"bocu-1", "été", "été"},
    };
    for (const auto& [name, bytes, text] : cases) EXPECT_EQ(text_in_charset(bytes, name), text) << name;
}

// ICU's BOCU-1 and SCSU loop over this text for ever.
TEST(Charsets, WithoutAMeaningAreRefused) {
    // The \xFD makes this invalid as UTF-8, so the text cannot simply be returned as it is and the
    // name has to be judged.
    const std::string looping = "\xFD\x74\x73\x74\x74\x73\x74\x73\x74\x74\x73\x74\x73\x61\xC3\x9F";
    for (const char* name : {"bocu-1", "scsu", "utf-7", "polish", "850x"}) {
        EXPECT_FALSE(is_charset(name)) << name;
        try {
            text_in_charset(looping, name);
            ADD_FAILURE() << name;
        } catch (const Error& error) {
            EXPECT_EQ(error.what(), "unknown charset '" + std::string(name) + "'");
        }
    }
}

TEST(Charsets, TakeAnyBytes) {
    // The fixed seed gives the same bytes in each run, so a failure can be repeated.
    std::mt19937 random(1);
    std::string bytes(100'000, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random());
    for (const char* name : {"iso-2022-jp", "gb18030", "big5", "euc-jp", "shift_jis", "euc-kr", "utf-16be", "ibm864"}) {
        EXPECT_LT(test::computing_time([&] { EXPECT_TRUE(valid_utf8(text_in_charset(bytes, name))) << name; }),
                  std::chrono::seconds(1));
    }
    // A character that two pieces share stays whole.
    std::string smiles = "a", expected = "a";
    // Each character takes four bytes and the leading "a" shifts them by one, so a cut at any
    // multiple of four falls inside a character.
    for (int i = 0; i < 10'000; ++i) smiles += "\x94\x39\xFC\x36", expected += "😀";
    EXPECT_EQ(text_in_charset(smiles, "gb18030"), expected);
}

}  // namespace
}  // namespace tavro
