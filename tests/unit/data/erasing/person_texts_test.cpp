#include "erasing/person_texts.h"

#include <gmock/gmock.h>

#include "support/space.h"

namespace tavro::test {
namespace {

bool holds(const std::string& text, std::string_view value) { return PersonTexts(std::span(&text, 1)).are_in(value); }

TEST(PersonTexts, AreFoundWhole) {
    const struct {
        std::string text;
        std::vector<std::string> holding, others;
    } cases[] = {
        {"ana@example.com",
         {"ANA@Example.com", "mail='ana@example.com'", "Write to ana@example.com.", "<ana@example.com>,",
          R"({"text":"Hello\nana@example.com"})", R"("{\"text\":\"Hello\\nana@example.com\"}")",
          "GET /people?mail=ana%40example.com failed", "LIKE '%ana@example.com%'"},
         {"diana@example.com", "x.ana@example.com", "bo+ana@example.com", "ana@example.com.br", "ana@example.com.pdf",
          "ana@example.community", "nana%40example.com", R"({"text":"Hello\nnana@example.com"})"}},
        {"Ana Silva",
         {"ana  silva's order", "CV_Ana Silva.pdf", "Ana\u00a0Silva", "<b>Ana Silva</b>", R"("\u0041na Silva")"},
         {"Mariana Silva", "Ana Silvana", "Ana, Silva"}},
        {"José Muñoz", {"JOSÉ MUÑOZ", "Jose\u0301 Mun\u0303oz", R"("Jos\u00e9 Mu\u00f1oz")"}, {"José Muñozo"}},
        {"王伟", {"请联系王伟。", "请联系王伟先生"}, {"王 伟"}},
        {"+33 6 12 34 56 78", {"tel:+33 6 12 34 56 78"}, {"+33 6 12 34 56 789"}},
        {"customers-2026.csv", {"file customers-2026.csv"}, {"old-customers-2026.csv", "customers-2026.csv.bak"}},
    };
    for (const auto& [text, holding, others] : cases) {
        for (const auto& value : holding) EXPECT_TRUE(holds(text, value)) << text << " in " << value;
        for (const auto& value : others) EXPECT_FALSE(holds(text, value)) << text << " in " << value;
    }
}

TEST(PersonTexts, AreFoundInFilesOfAnyEncoding) {
    const std::vector<std::string> texts{"José Muñoz"};
    const PersonTexts person(texts);
    std::string wide;
    for (const char c : std::string_view("name\r\nJos\xe9 Mu\xf1oz\r\n")) wide.append({c, '\0'});
    EXPECT_TRUE(person.are_in_bytes(wide));
    EXPECT_TRUE(person.are_in_bytes("\xff\xfe" + wide));
    EXPECT_TRUE(
        person.are_in_bytes("nom;ville\r\nJos\xe9 Mu\xf1oz;Orl\xe9"
                            "ans\r\n"));
    const std::string polish = "Łukasz Żak", greek = "Γιώργος";
    EXPECT_TRUE(PersonTexts(std::span(&polish, 1))
                    .are_in_bytes("id;kto\r\n1;\xa3ukasz \xaf"
                                  "ak\r\n"));
    EXPECT_TRUE(PersonTexts(std::span(&greek, 1)).are_in_bytes("1;\xc3\xe9\xfe\xf1\xe3\xef\xf2\r\n"));
    // In GB 18030, behind a word without a blank.
    const std::string address = "ana@example.com";
    EXPECT_TRUE(PersonTexts(std::span(&address, 1))
                    .are_in_bytes("\xc1\xaa\xcf\xb5"
                                  "Ana@example.com"));
    EXPECT_TRUE(person.are_in_bytes("JOS\x90\tMU\xa5OZ\r\n")) << "in capitals, as DOS writes them";
    EXPECT_FALSE(person.are_in_bytes("Jos\xe9 Mu\xf1ozo\r\n"));
}

TEST(PersonTexts, AreFoundWhereARecordWasCut) {
    const std::vector<std::string> texts{"ana@example.com"};
    const PersonTexts person(texts);
    const std::string statement(190, '-');
    EXPECT_TRUE(person.are_cut_in(statement + "'ana@examp"));
    EXPECT_TRUE(person.are_cut_in("'ana@exam…' is no number"));
    EXPECT_FALSE(person.are_cut_in(statement + "diana@exam"));
    EXPECT_FALSE(person.are_cut_in("ana@example.co"));
}

TEST(PersonTexts, MustSaySomething) {
    for (const auto* text : {"@", " . ", "a", "%", "\u200b\u200b", "\xff\xff\xff"}) {
        const std::vector<std::string> texts{text};
        EXPECT_THAT(error_of([&] { PersonTexts person(texts); }), testing::HasSubstr("names nobody")) << text;
    }
}

}  // namespace
}  // namespace tavro::test
