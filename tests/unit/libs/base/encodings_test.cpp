/*
 * Decodes bytes of unknown or stated encoding and checks the text, the encoding named, the words
 * that rest on an assumption, and whether the question stays open. A table drives `decode_text`
 * with an encoding given by the caller and one known from earlier, so that the precedence between
 * them and the bytes' own signs is fixed. A last test bounds the time for a large input.
 */
#include "base/encodings.h"

#include <gtest/gtest.h>
#include <unicode/ucnv.h>
#include <unicode/unistr.h>

#include "base/error.h"
#include "support/computing_time.h"

namespace tavro {
namespace {

// Makes test bytes through ICU. With "utf-16" it writes a byte order mark, with "utf-16le" and
// "utf-16be" none.
std::string encoded(std::string_view text, const char* encoding) {
    const auto characters = icu::UnicodeString::fromUTF8(text);
    // Four bytes for each UTF-8 byte are room enough: "Łódź" has 7, so 28 are reserved, and UTF-16
    // with its mark needs 10.
    std::string bytes(text.size() * 4, '\0');
    UErrorCode status = U_ZERO_ERROR;
    const icu::LocalUConverterPointer converter(ucnv_open(encoding, &status));
    bytes.resize(static_cast<std::size_t>(
        characters.extract(bytes.data(), static_cast<std::int32_t>(bytes.size()), converter.getAlias(), status)));
    return bytes;
}

TEST(Encodings, AreToldOrAssumedByOneRule) {
    // A given encoding wins even over bytes that are valid UTF-8, as \xD3\xA3 in "SPÓŁKA"; only a
    // byte order mark overrules it. An earlier one is weaker: "STRAßE" is still read as UTF-8.
    // Words are reported only where the encoding was assumed, and each once, so GDAÑSK appears a
    // single time.
    const struct {
        std::string bytes;
        const char* given;
        const char* earlier;
        const char *text, *encoding, *assumed_words;
    } cases[] = {
        {"Photoshop\x99 caf\xE9", "", "", "Photoshop™ café", "latin-1", "Photoshop™, café"},
        {"10\xD7"
         "20",
         "", "", "10×20", "latin-1", "10×20"},
        {"GDA\xD1SK;\xD3w;GDA\xD1SK", "", "", "GDAÑSK;Ów;GDAÑSK", "latin-1", "GDAÑSK, Ów"},
        {"\x84Spa\xDF\x93 im CAF\xC9\x99", "", "", "„Spaß“ im CAFÉ™", "latin-1", "„Spaß“, CAFÉ™"},
        {"CAF\xC9\x99", "latin-1", "", "CAFÉ™", "latin-1", ""},
        {"caf\xE9, Müller", "utf-8", "", "café, Müller", "utf-8", ""},
        {"GDA\xD1SK", "cp1250", "", "GDAŃSK", "cp1250", ""},
        {"GDA\xD1SK", "", "windows-1250", "GDAŃSK", "windows-1250", "GDAŃSK"},
        {encoded("上海市,上海", "gb18030"), "", "gb18030", "上海市,上海", "gb18030", "上海市"},
        {"SP\xD3\xA3KA", "windows-1250", "", "SPÓŁKA", "windows-1250", ""},
        {"STRAßE", "", "windows-1250", "STRAßE", "utf-8", ""},
        {"\xEF\xBB\xBFŁódź", "windows-1250", "", "Łódź", "utf-8", ""},
        {encoded("Łódź", "utf-16"), "windows-1250", "", "Łódź", "utf-16", ""},
        {encoded("Łódź", "utf-16le"), "utf-16le", "", "Łódź", "utf-16le", ""},
        {encoded("Łódź\r\na;b", "utf-16le"), "", "", "Łódź\r\na;b", "utf-16le", ""},
        {encoded("北京\na;b", "utf-16be"), "", "gb18030", "北京\na;b", "utf-16be", ""},
    };
    for (const auto& [bytes, given, earlier, text, encoding, assumed_words] : cases) {
        const auto decoded = decode_text(bytes, given, earlier);
        EXPECT_EQ(decoded.text, text);
        EXPECT_EQ(decoded.encoding, encoding) << text;
        EXPECT_EQ(decoded.assumed_words, assumed_words) << text;
        EXPECT_FALSE(decoded.is_open) << text;
    }
    // The ü of DOS and the è of a Macintosh mean nothing in Windows-1252.
    for (const char* bytes : {"M\x81ller", "cr\x8Fme"}) EXPECT_TRUE(decode_text(bytes).is_open);
    // In GB18030 \xE9 begins a longer character that a line break cannot continue, so the earlier
    // encoding does not fit.
    EXPECT_TRUE(decode_text("caf\xE9\n", "", "gb18030").is_open);
    // The length 8 is passed because the text holds a zero byte, which alone must not make it
    // UTF-16.
    EXPECT_EQ(decode_text(std::string("a;b\n1;\0\n", 8)).text, std::string("a;b\n1;\0\n", 8));
    EXPECT_THROW(decode_text("GDA\xD1SK", "polish"), Error);
}

TEST(Encodings, OfALargeFileTakeNoLonger) {
    std::string text;
    // The text is built outside the measured part, so only decoding counts.
    for (int i = 0; text.size() < 25'000'000; ++i) text += std::to_string(i) + ";2024-05-01;M\xFCller S\xF6hne;12,50\n";
    EXPECT_LT(test::computing_time([&] { EXPECT_EQ(decode_text(std::move(text)).encoding, "latin-1"); }),
              std::chrono::seconds(1));
}

}  // namespace
}  // namespace tavro
