#include "base/encodings.h"

#include <gtest/gtest.h>
#include <unicode/ucnv.h>
#include <unicode/unistr.h>

#include "base/error.h"
#include "support/computing_time.h"

namespace tavro {
namespace {

std::string encoded(std::string_view text, const char* encoding) {
    const auto characters = icu::UnicodeString::fromUTF8(text);
    std::string bytes(text.size() * 4, '\0');
    UErrorCode status = U_ZERO_ERROR;
    const icu::LocalUConverterPointer converter(ucnv_open(encoding, &status));
    bytes.resize(static_cast<std::size_t>(
        characters.extract(bytes.data(), static_cast<std::int32_t>(bytes.size()), converter.getAlias(), status)));
    return bytes;
}

// Lines as banks write them, with few letters that tell anything.
TEST(Encodings, AreFoundByTheLettersOfALanguage) {
    const std::pair<const char*, std::vector<const char*>> cases[] = {
        {"2024-05-01;Żabka Łódź;-12,50", {"windows-1250", "iso-8859-2", "ibm852"}},
        {"Datum;Částka;1 250 Kč;Příchozí úhrada", {"windows-1250", "iso-8859-2", "ibm852"}},
        {"01.05.2024;Müller & Söhne;Gehalt März", {"latin-1", "ibm850", "macintosh"}},
        {"Libellé;Prélèvement à la crèche;12,50", {"latin-1", "ibm850", "macintosh"}},
        {"2024-05-01;Överföring från Åsa", {"latin-1", "ibm850"}},
        {"Date,Amount\n01/05/2024,£12.50", {"latin-1"}},
        {"Date,Text\n01/05/2024,Joe’s Bar", {"windows-1252"}},
        {"Data;Kwota\n2024-05-01;12,50 zł", {"windows-1250", "iso-8859-2"}},
        {"Data;Nazwa\n2024-05-01;SPÓŁKA Z O.O.", {"windows-1250", "iso-8859-2"}},
        {"Tarih;Açıklama;Şube işlemi, İstanbul", {"windows-1254", "ibm857"}},
        {"Data;Mokėjimas už paslaugą, Šiauliai", {"windows-1257"}},
        {"Дата;Описание;Оплата услуг;-12,50", {"windows-1251", "ibm866", "koi8-r", "iso-8859-5"}},
        {"Ημερομηνία;Περιγραφή;Αγορά Θεσσαλονίκη", {"windows-1253", "ibm737"}},
        {"交易时间,交易对方,金额\n2024-01-15,星巴克咖啡,100.00", {"gb18030"}},
        {"01/05/2024;ΑΝΑΛΗΨΗ ΑΤΜ;ΑΓΟΡΑ ΜΕ ΚΑΡΤΑ", {"windows-1253"}},
        {"01.05.2024;ОПЛАТА КАРТОЙ", {"windows-1251", "koi8-r"}},
        {"交易日期,說明,金額\n2024-01-15,統一超商,100.00", {"big5"}},
        {"日付,お店,金額\n2024/01/15,セブンイレブン,100", {"shift_jis", "euc-jp"}},
        {"日付,内容,出金\n2024/01/15,ﾃｽｳﾘﾖｳ,100", {"shift_jis"}},
        {"날짜,거래처,금액\n20240404,스타벅스,4500", {"euc-kr"}},
    };
    for (const auto& [text, encodings] : cases) {
        for (const char* encoding : encodings) {
            EXPECT_EQ(decode_text(encoded(text, encoding)).text, text) << encoding;
        }
    }
}

TEST(Encodings, ShowALineWhereSeveralFit) {
    const auto bytes = encoded("Data;Kwota;Opis\n2024-05-01;-12,50;GDAŃSK\n", "windows-1250");
    const auto unsure = decode_text(bytes);
    ASSERT_GT(unsure.readings.size(), 1u);
    EXPECT_EQ(unsure.readings[0].encoding, unsure.encoding);
    EXPECT_EQ(unsure.readings[0].line, "2024-05-01;-12,50;GDAÑSK");
    EXPECT_EQ(unsure.readings[1].encoding, "windows-1250");
    EXPECT_EQ(unsure.readings[1].line, "2024-05-01;-12,50;GDAŃSK");

    const auto told = decode_text(bytes, "cp1250");
    EXPECT_EQ(told.text, "Data;Kwota;Opis\n2024-05-01;-12,50;GDAŃSK\n");
    EXPECT_TRUE(told.readings.empty());
    EXPECT_THROW(decode_text(bytes, "polish"), Error);
}

TEST(Encodings, OfUnicodeNeedNoTelling) {
    const std::string text = "id;name\n1;Łódź\n2;日本\n";
    for (const char* encoding : {"utf-16le", "utf-16be", "utf-16"}) {
        EXPECT_EQ(decode_text(encoded(text, encoding), "windows-1250").text, text) << encoding;
        EXPECT_EQ(decode_text(encoded(text, encoding)).encoding, "utf-16");
    }
    EXPECT_EQ(decode_text("\xEF\xBB\xBF" + text, "windows-1250").text, text);
    for (const char* word : {"STRAßE", "10 kΩ", "IFNγ", "ŁÓDŹ"}) EXPECT_EQ(decode_text(word).encoding, "utf-8") << word;
    EXPECT_EQ(decode_text("caf\xE9, Müller").text, "café, Müller") << "one stray byte does not spoil the rest";
}

TEST(Encodings, OfALargeFileAreFoundInItsFirstWords) {
    std::string text;
    for (int i = 0; text.size() < 25'000'000; ++i) text += std::to_string(i) + ";2024-05-01;M\xFCller S\xF6hne;12,50\n";
    EXPECT_LT(test::computing_time([&] { EXPECT_EQ(decode_text(std::move(text)).encoding, "latin-1"); }),
              std::chrono::seconds(1));
}

}  // namespace
}  // namespace tavro
