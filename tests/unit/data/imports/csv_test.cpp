#include "imports/csv.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/error.h"
#include "imports/file_profile.h"
#include "support/computing_time.h"

namespace tavro {
namespace {

// Header and rows as JSON text, or the refusal.
std::string read(std::string bytes, std::string_view delimiter = {}) {
    try {
        const auto csv = read_csv_file(std::move(bytes), delimiter);
        Json lines = Json::array({csv.header});
        for (std::size_t i = 0; i < csv.row_count(); ++i) {
            Json cells = Json::array();
            for (const auto cell : csv.row(i)) cells.push_back(cell);
            lines.push_back(cells);
        }
        return json_text(lines);
    } catch (const Error& error) {
        return error.what();
    }
}

TEST(Csv, ReadsRecords) {
    const std::pair<std::string, const char*> cases[] = {
        {"\xEF\xBB\xBF id , name\n1, Ana \n", R"([["id","name"],["1"," Ana "]])"},
        {"a,b\r\n1\r\r\n\n2,3,4", R"([["a","b"],["1"],["2","3","4"]])"},
        {"a,b\n , \n\"\",\n1,\n", R"([["a","b"],["1",""]])"},
        {"a;b\n\"x;\r\n\"\"y\"\"\" ;2\n3;\"\"\"\"", R"([["a","b"],["x;\r\n\"y\"","2"],["3","\""]])"},
        {"a\n5\" pipe", R"([["a"],["5\" pipe"]])"},
        {"a,a\n1,2", R"([["a","a"],["1","2"]])"},
        {"a\n", R"([["a"]])"},
        {"", "the file has no line"},
        {"\r\n\n", "the file has no line"},
        {"a\n1\n\"x\n2\n", "the file is not readable as CSV: the quote that opens a cell on line 3 is never closed"},
        {"a\n\"b\nc\"\n\"x\n2\n\"y\"\n",
         "the file is not readable as CSV: text follows the closing quote of a cell that opens on line 4 (a quote "
         "inside a cell is doubled)"},
        {std::string("P\0K\3", 4),
         "the file is not readable as CSV: it holds zero bytes, so it is not text; export it as CSV in UTF-8"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(read(text), expected) << text;
}

TEST(Csv, ReadsBytesThatAreNotUtf8AsWindows1252) {
    const auto csv = read_csv_file("caf\xE9,b\nMüller,\x80 \x93Lu\x9A\x94\n");
    EXPECT_EQ(csv.encoding, "latin-1");
    EXPECT_EQ(csv.header[0], "café");
    EXPECT_EQ(csv.cell(0, 0), "Müller");
    EXPECT_EQ(csv.cell(0, 1), "€ “Luš”");
    EXPECT_EQ(read_csv_file("café").encoding, "utf-8");
}

TEST(Csv, FindsTheDelimiterInTheFirstRecord) {
    const std::pair<const char*, char> cases[] = {
        {"a;b;c", ';'},
        {"a,b;c", ','},
        {"a\tb,c", ','},
        {"a\tb\tc,d", '\t'},
        {"a;b\tc", ';'},
        {"a\n1;2;3\n", ','},
        {"a", ','},
        {"\r\n\na;b\n", ';'},
        {"\"Amount, net, in EUR\";b\n", ';'},
        {"\"a\n,,\"\";,\";b\n", ';'},
        {"5\" pipe;b;c\",\n", ';'},
    };
    for (const auto& [text, delimiter] : cases) EXPECT_EQ(read_csv_file(text).delimiter, delimiter) << text;
}

TEST(Csv, TakesOneAsciiCharacterAsDelimiter) {
    EXPECT_EQ(read("a\tb,c", "tab"), R"([["a","b,c"]])");
    EXPECT_EQ(read("a;b,c", "; "), R"([["a","b,c"]])");
    EXPECT_EQ(read("a\tb,c", "\\t"), R"([["a","b,c"]])");
    EXPECT_EQ(read("a|b", "|"), R"([["a","b"]])");
    EXPECT_EQ(read("a,b", ";"), R"([["a,b"]])") << "one that the file lacks makes one column";
    for (const char* delimiter : {"é", "\"", "\n", "comma"}) {
        EXPECT_EQ(read("a", delimiter),
                  fmt::format("the file is not readable as CSV: the delimiter '{}' is not one ASCII character (or "
                              "\"tab\")",
                              delimiter));
    }
}

TEST(Csv, RefusesAnUnclosedQuoteOverAWholeUpload) {
    std::string text = "a\n\"";
    while (text.size() < 25'000'000) text += "one line after the other\n";
    EXPECT_EQ(read(std::move(text)),
              "the file is not readable as CSV: the quote that opens a cell on line 2 is never closed");
}

// A cell costs memory many times its length.
TEST(Csv, RefusesLinesThatAreNoTable) {
    const std::string cells(16'383, ';');
    EXPECT_EQ(read_csv_file(cells + "\n1").header.size(), 16'384u);
    EXPECT_EQ(read(";" + cells),
              "the file is not readable as CSV: line 1 has more than 16384 cells: is ';' its delimiter?");
    EXPECT_EQ(read("a\nb\n1" + cells + ";", ";"),
              "the file is not readable as CSV: line 3 has more than 16384 cells: is ';' its delimiter?");
}

TEST(Csv, ProfilesShortRowsBelowAVeryWideHeader) {
    std::string file(16'000, ',');
    for (int row = 0; row < 300'000; ++row) file += "\n1";
    const auto csv = read_csv_file(std::move(file));
    Json profile;
    EXPECT_LT(test::computing_time([&] { profile = csv_profile("f_1", "wide.csv", csv); }), std::chrono::seconds(2));
    EXPECT_EQ(json_text(profile["columns"][0]), R"({"column":"","filled":300000,"example":"1"})");
    EXPECT_EQ(json_text(profile["columns"][1]), R"({"column":"","filled":0,"example":null})");
}

TEST(Csv, ProfileRecommendsTheDecimalMarkThatTheFileShows) {
    const std::pair<const char*, const char*> cases[] = {
        {"a;b\n1,50;x\n", ", decimal=',')"},
        {"a;b\n1.50;2,5 kg\n", ", decimal='.')"},
        {"a;b\n1.50;2,5\n", "column})"},
        {"a;b\n1,500;x\n", "column})"},
        {"a;b\n1,500;0,25\n", ", decimal=',')"},
        {"a;b\n52.123;12,50\n", "column})"},  // with ',' the latitude would be 52123
    };
    for (const auto& [text, call] : cases) {
        const auto next = csv_profile("f_1", "f.csv", read_csv_file(text))["next"].get<std::string>();
        EXPECT_NE(next.find(std::string(call) + "`"), next.npos) << text << next;
    }
}

TEST(Csv, ProfilesAFile) {
    const std::string megabyte(1'000'000, 'x');
    const auto csv = read_csv_file("id;note\n1\n2; \n3; b ;more\n4;" + megabyte + "\n5\n6;c\n");
    const auto profile = csv_profile("f_1", "notes.csv", csv);
    EXPECT_EQ(json_text(profile["columns"]),
              R"([{"column":"id","filled":6,"example":"1"},{"column":"note","filled":3,"example":" b "}])");
    EXPECT_EQ(json_text(profile["sample"]),
              R"([["1"],["2"," "],["3"," b ","more"],["4",")" + std::string(2000, 'x') + R"(…"],["5"]])");
    EXPECT_EQ(profile["rows"], 6);
    EXPECT_EQ(profile["delimiter"], ";");

    const auto empty = csv_profile("f_1", "notes.csv", read_csv_file("id"));
    EXPECT_EQ(json_text(empty["columns"]), R"([{"column":"id","filled":0,"example":null}])");
    EXPECT_EQ(json_text(empty["sample"]), "[]");
}

}  // namespace
}  // namespace tavro
