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
        const auto csv = read_csv_file(std::move(bytes), {.delimiter = std::string(delimiter)});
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
        {"a,a,a_2,a\n1,2", R"([["a","a_3","a_2","a_4"],["1","2"]])"},
        {"a\n", R"([["a"]])"},
        {"", "the file has no line"},
        {"\r\n\n", "the file has no line"},
        {"a\n1\n\"x\n2\n", "the file is not readable as CSV: the quote that opens a cell on line 3 is never closed"},
        {"a\n\"b\nc\"\n\"x\n2\n\"y\"\n",
         "the file is not readable as CSV: text follows the closing quote of a cell that opens on line 4 (a quote "
         "inside a cell is doubled)"},
        {std::string("PK\3\4\x14\0\0\0\x08\0,", 11),
         "the file is not readable as CSV: it holds zero bytes, so it is not text; export it as CSV in UTF-8"},
        {"[\n  {\"id\": 1, \"tags\": [\"a\", \"b\"]}\n]",
         "the file is not readable as CSV: it is JSON, which is no table; export it as CSV, or put its records into a "
         "table with `table_upsert`"},
        {"<table><tr><td>a</td><td>b</td></tr></table>",
         "the file is not readable as CSV: it is HTML or XML, which is no table; export it as CSV, or put its records "
         "into a table with `table_upsert`"},
        {"[Date],{Sum}\n1,2", R"([["[Date]","{Sum}"],["1","2"]])"},
        {"a,b\n1,2\n\x1A", R"([["a","b"],["1","2"]])"},
        {"<DATE>\t<OPEN>\n1\t2", R"([["<DATE>","<OPEN>"],["1","2"]])"},
        {"<b>Date</b>,Sum\n1,2", R"([["<b>Date</b>","Sum"],["1","2"]])"},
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

TEST(Csv, ReadsQuotesThatAreNotDoubled) {
    const std::pair<const char*, const char*> cases[] = {
        {R"("day","text","sum")"
         "\n"
         R"("1","PAY "NOW" Ltd.","5")",
         R"([["day","text","sum"],["1","PAY \"NOW\" Ltd.","5"]])"},
        {"a,b,c\n1,\"A \"B\", C\",5\n", R"([["a","b","c"],["1","A \"B\", C","5"]])"},
        {"a\tb\n\"The\" shop\t5\n", R"([["a","b"],["\"The\" shop","5"]])"},
        {"a;b;c\n\"x \"y\" z\";\"he said \"\"no\"\"\";1", R"([["a","b","c"],["x \"y\" z","he said \"no\"","1"]])"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(read(text), expected) << text;

    // The third column may begin at either of two quotes.
    const auto csv = read_csv_file("a,b,c\n1,\"x \"y\",\"z\",\"5\"\n2,b,c\n");
    EXPECT_EQ(csv.fault(0), "its quotes can be read in several ways: a quote inside a cell is doubled");
    EXPECT_EQ(csv.fault(1), "");
    EXPECT_EQ(csv.cell(1, 2), "c");
}

// The lines above and below are given with their numbers.
TEST(Csv, FindsTheTableAmongOtherLines) {
    const struct {
        std::string text, expected, outside = "";
    } cases[] = {
        {"sep=;\nday;sum\n1.5.2024;5", R"([["day","sum"],["1.5.2024","5"]])"},
        {"My account\n\nIBAN;DE12\nBalance on;01.05.2024;12,50\n\nday;text;sum;rest\n01.05.2024;Rent;-5,00;1,00\n",
         R"([["day","text","sum","rest"],["01.05.2024","Rent","-5,00","1,00"]])",
         "1 My account|3 IBAN;DE12|4 Balance on;01.05.2024;12,50|"},
        {"Contacts;;\nname;city;mail\nAna;Rome;a\nBo;Oslo;b\n",
         R"([["name","city","mail"],["Ana","Rome","a"],["Bo","Oslo","b"]])", "1 Contacts;;|"},
        {"day;text;sum\n01.05.2024;Rent;-5,00\n02.05.2024;Pay;9,00\nTotal;;4,00\n",
         R"([["day","text","sum"],["01.05.2024","Rent","-5,00"],["02.05.2024","Pay","9,00"]])", "4 Total;;4,00|"},
        // What may be a payment stays a row.
        {"01.05.2024;Rent;-5,00\n02.05.2024;Pay;9,00\n",
         R"([["column_1","column_2","column_3"],["01.05.2024","Rent","-5,00"],["02.05.2024","Pay","9,00"]])"},
        {"day;text;sum\n01.05.2024;Rent;-5,00\npending;Shop;-1,00\n;Fee;1,00\n",
         R"([["day","text","sum"],["01.05.2024","Rent","-5,00"],["pending","Shop","-1,00"],["","Fee","1,00"]])"},
        {"01.05.2024;Rent;-5,00\npending;Shop;soon;more\n02.05.2024;Pay;9,00\n",
         R"([["column_1","column_2","column_3"],["01.05.2024","Rent","-5,00"],["pending","Shop","soon","more"],)"
         R"(["02.05.2024","Pay","9,00"]])"},
        {"day,text,sum\n1/5/2024,Rent,5\ncard,A, B,soon\n2/5/2024,Pay,9\n",
         R"([["day","text","sum"],["1/5/2024","Rent","5"],["card","A"," B","soon"],["2/5/2024","Pay","9"]])"},
        {",sum\n1,5\n", R"([["","sum"],["1","5"]])"},
        {"shop;2023;2024\nRome;5;6\n", R"([["shop","2023","2024"],["Rome","5","6"]])"},
        {"shop;2025\nRome;5\n", R"([["shop","2025"],["Rome","5"]])"},
        {"client;now;30;60;90;all\nAna;1;2;3;4;10\n",
         R"([["client","now","30","60","90","all"],["Ana","1","2","3","4","10"]])"},
        {"Golf;2019\nPolo;2018\n", R"([["column_1","column_2"],["Golf","2019"],["Polo","2018"]])"},
        {"name,city\nAna,Rome\nBo,Oslo,Norway\nCy,Lima\n",
         R"([["name","city"],["Ana","Rome"],["Bo","Oslo","Norway"],["Cy","Lima"]])"},
    };
    for (const auto& [text, expected, outside] : cases) {
        EXPECT_EQ(read(text), expected) << text;
        std::string lines;
        const auto csv = read_csv_file(text);
        for (const auto* part : {&csv.above, &csv.below})
            for (const auto& line : *part) lines += fmt::format("{} {}|", line.number, line.text);
        EXPECT_EQ(lines, outside) << text;
    }
    EXPECT_EQ(read_csv_file(cases[1].text).line_number(0), 7u);
    EXPECT_EQ(read_csv_file(cases[4].text).line_number(0), 1u);
}

TEST(Csv, FindsTheDelimiterInTheFirstRecords) {
    const std::pair<const char*, char> cases[] = {
        {"a;b;c", ';'},
        {"a,b;c", ','},
        {"a\tb,c", ','},
        {"a\tb\tc,d", '\t'},
        {"a;b\tc", ';'},
        {"a\n1;2;3\n", ';'},
        {"Account, 2024\nday;sum;rest\n1.5.;1,50;2,50\n2.5.;1,5;2,5\n", ';'},
        {"day;sum, net\n1.5.;1,50\n", ';'},
        {"id,year,next,note\n1,24,25,a;b\n2,25,26,c;d\n3,26,27,e\n", ','},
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
    EXPECT_EQ(read_csv_file("a" + cells + "\n1").header.size(), 16'384u);
    EXPECT_EQ(read(";" + cells),
              "the file is not readable as CSV: line 1 has more than 16384 cells: is ';' its delimiter?");
    EXPECT_EQ(read("a\nb\n1" + cells + ";", ";"),
              "the file is not readable as CSV: line 3 has more than 16384 cells: is ';' its delimiter?");
}

TEST(Csv, ProfilesShortRowsBelowAVeryWideHeader) {
    std::string file = "a" + std::string(16'000, ',') + "b";
    for (int row = 0; row < 300'000; ++row) file += "\n1";
    const auto csv = read_csv_file(std::move(file));
    Json profile;
    EXPECT_LT(test::computing_time([&] { profile = csv_profile("f_1", "wide.csv", csv); }), std::chrono::seconds(2));
    EXPECT_EQ(json_text(profile["columns"][0]), R"({"column":"a","filled":300000,"example":"1"})");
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

    std::string wide;
    for (int column = 0; column < 3000; ++column) wide += std::string(300, 'x') + ",";
    const auto columns = csv_profile("f_1", "notes.csv", read_csv_file(wide))["columns"];
    EXPECT_EQ(columns.size(), 501u);
    EXPECT_EQ(columns[0]["column"], std::string(200, 'x') + "…");
    EXPECT_EQ(columns[500]["more"], 2501);
    for (int row = 0; row < 6; ++row) wide += "\n" + wide.substr(0, 3000 * 301);
    EXPECT_LT(json_text(csv_profile("f_1", "notes.csv", read_csv_file(wide))).size(), 400'000U);
}

}  // namespace
}  // namespace tavro
