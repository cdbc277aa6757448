#include "imports/csv.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/error.h"
#include "base/text.h"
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
    EXPECT_EQ(read_csv_file(cases[3].text).line_number(0), 1u);
}

// "1" for the header on the first line and "0" for none; "0 or 1" where both are possible.
TEST(Csv, FindsTheNamesOfTheColumns) {
    const std::pair<const char*, const char*> cases[] = {
        {"name,city\nAna,Rome\nBo,Oslo\n", "1"},
        {"id,name\n1,Ana\n2,Bo\n", "1"},
        // Numbers and dates are names above cells of another kind or range.
        {"Account,2024-01-31,2024-02-29\nRent,100.5,200\nPay,3,4\n", "1"},
        {"Filiale;01.2026;02.2026\nRom;100,50;20,10\nOslo;5;6\n", "1"},
        {"Model,36,38,42\nTee,3,0,5\nCap,1,2,2\n", "1"},
        {"name,2023,2024\nRome,5,6\nOslo,2000,7000\n", "1"},
        {"shop;2025\nRome;5\n", "1"},
        {"client;now;30;60;90;all\nAna;1;2;3;4;10\n", "1"},
        {",1,2\nmen,2,1\nwomen,3,5\n", "1"},
        {"Golf;2019\nPolo;2018\n", "0 or 1"},
        {"1,Ana,34\n2,Bo,28\n3,Cy,51\n", "0 or 1"},
        // Dates above dates are none, nor are amounts.
        {"01.05.2024;Rent;5\n02.05.2024;Pay;9\n", "0"},
        {"5.1,3.5,Ana\n4.9,3,Bo\n", "0"},
        {"pending;Shop;-1,00\n01.05.2024;Rent;5,00\n02.05.2024;Pay;9,00\n", "0"},
        // One line with a cell too many does not move the header.
        {"id,name\n1,Ana\n2,Bo,x,y\n3,Cy\n", "1"},
        {"id,name\n1,Ana,remark\n", "1"},
        // Two exports in one file, the second with one more column.
        {"id,name\n1,Ana\n2,Bo\nid,name,city\n3,Cy,Rome\n4,Di,Oslo\n5,Ed,Lima\n", "4 or 1"},
        {"id,name\n1,Ana\n2,Bo\n3,Cy\n4,Di\nid,name,city\n5,Ed,Lima\n", "1"},
        // A title may hold delimiters.
        {"Population, by country, thousands\ncountry,year,value\nChad,2001,5\nMali,2002,6\n", "1 or 2"},
        {"Title\nname,city\n", "2"},
        // So may a period, which holds numbers or dates. A line of units would repeat them.
        {"Period,1.1.2026,31.1.2026\nid,city,name\n1,Rome,Ana\n2,Oslo,Bo\n", "1 or 2"},
        {"Period,1.1.2026,31.1.2026\ntime,price,pieces\n5.1.2026,5,7\n6.1.2026,6,8\n", "2"},
        {"Period,2024-01 to 2024-12\nday,sum\n2024-01-05,5\n2024-02-05,6\n", "1 or 2"},
        {"Account;DE12\nBalance;12,50\nday;sum\n1.5.2024;5\n2.5.2024;6\n3.5.2024;7\n", "1 or 3"},
        {"long,wide,kind\nc,c,d\n5.1,3,A\n4.9,3,B\n", "1"},
        // Numbers in order name columns of texts, and may name those of numbers.
        {"id,100022,10011\na1,yes,no\nb2,no,yes\nc3,yes,yes\n", "1"},
        {"36,38,name,40\n1,2,Britain,67\n2,3,France,66\n", "0 or 1"},
        // A row holds what others hold, and one of its cells may fit none.
        {"A1,Ana,shop\nB2,Bo,web\nC3,Cy,shop\n", "0 or 1"},
        {"1,Ireland,Britain,67\n2,3,France,66\n3,22,Germany,83\n", "0 or 1"},
        // Remarks may outnumber the rows, and settings may have more cells.
        {"# a\n# b\n# c\n# d\n# e\n# f\n# g\nday,sum\n2024-01-05,5\n2024-02-05,6\n", "8"},
        {"device,11\n5,6,7,8,9\nspeed,power,note\n3.9,51,up\n5.5,97,up\n6.1,99,down\n", "3"},
        {"place,height,unit,zone\nRome,21,m,1\nday,sum\n2024-01-05,5\n2024-02-05,6\n2024-03-05,6\n2024-04-05,6\n"
         "2024-05-05,6\n",
         "1 or 3"},
    };
    for (const auto& [text, expected] : cases) {
        const auto csv = read_csv_file(text);
        std::vector<std::string> lines;
        for (const auto& reading : csv.header_readings) lines.push_back(std::to_string(reading.header.number));
        EXPECT_EQ(lines.empty() ? std::to_string(csv.header_line) : join(lines, " or "), expected) << text;
    }
}

TEST(Csv, TakesALineOfUnitsForNoRow) {
    const auto csv = read_csv_file("time,temp,depth\nhh:mm,°C,DBAR\n10:00,5.1,3\n11:00,5.2,4\n");
    EXPECT_EQ(csv.header_line, 1u);
    EXPECT_EQ(csv.cell(0, 0), "10:00");
    EXPECT_EQ(csv.line_number(0), 3u);
    EXPECT_EQ(csv.above.at(0).text, "hh:mm,°C,DBAR");
    // A row has cells that fit.
    EXPECT_EQ(read_csv_file("name,score\nAna,absent\nBo,5\nCy,6\n").cell(0, 1), "absent");
}

TEST(Csv, TakesTheHeaderThatItIsTold) {
    const std::string file = "Report\n\nid,name\n1,Ana\nid,name,city\n2,Bo,Rome\n3,Cy,Oslo\n";
    const struct {
        CsvFormat format;
        std::size_t line;
        std::string first_cell;
        bool loses_rows = false;  // which only a line's number allows
    } cases[] = {
        {{.header_line = 3}, 3, "1"},
        {{.header_line = 5}, 5, "2"},
        {{.header_line = 0}, 0, "1"},
        {{.names = {"name", "id"}}, 3, "1"},
        {{.names = {"city"}}, 5, "2", true},
        {{.header_line = 5, .names = {"name"}}, 5, "2"},
        {{.header_line = 1, .names = {"name"}}, 3, "1"},
        {{.names = {"1", "Ana"}}, 4, "id"},
        {{.names = {"column_2"}}, 0, "1"},
        {{.header_line = 3, .names = {"other"}}, 3, "1"},
        {{.header_line = 2, .names = {"other"}}, 5, "2", true},
    };
    for (const auto& [format, line, first_cell, loses_rows] : cases) {
        const auto csv = read_csv_file(file, format);
        EXPECT_EQ(csv.header_line, line);
        EXPECT_EQ(csv.cell(0, 0), first_cell);
        EXPECT_EQ(!csv.header_readings.empty(), loses_rows);
    }
    EXPECT_EQ(read_csv_file("Date;1.5.2024\nDate;Text;Sum\n1.4.2024;Rent;5\n2.4.2024;Pay;6\n", {.names = {"Date"}})
                  .header_line,
              2u);
    EXPECT_EQ(read_csv_file("Report\r\rid,name\r1,Ana\r", {.header_line = 3}).header[1], "name");
    try {
        read_csv_file(file, {.header_line = 2});
        FAIL();
    } catch (const Error& error) {
        EXPECT_STREQ(
            error.what(),
            "header_line=2: no names begin on that line. The first lines that hold something: 1, 3, 4, 5, 6, 7");
    }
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

TEST(Csv, AStrayQuoteCostsItsLine) {
    const std::pair<const char*, std::vector<std::size_t>> cases[] = {
        {"id,note,sum\n1,\"abc,5\n2,x,6\n3,y,7\n", {2}},
        {"id,note,sum\n1,\"abc,5\n2,x,6\n3,\"def\",7\n4,\"\",8\n", {2}},
        {"id,note,sum\n1,\"abc,5\n2,x,6\n3,\"def,7\n4,y,8\n", {2, 4}},
        {"id,note,sum\n1,a,5\n2,x,6\n3,\"y,7", {4}},
        // One cell of two lines.
        {"id,note,sum\n1,\"so \"loud\" a\nnoise\",5\n2,x,6\n", {2, 3}},
    };
    for (const auto& [text, expected] : cases) {
        const auto csv = read_csv_file(text);
        std::vector<std::size_t> refused;
        for (std::size_t row = 0; row < csv.row_count(); ++row)
            if (!csv.fault(row).empty()) refused.push_back(csv.line_number(row));
        EXPECT_EQ(refused, expected) << text;
        EXPECT_EQ(csv.header_line, 1u);
    }
}

TEST(Csv, ReadsManyStrayQuotesInTime) {
    // Where each quote was sought to the end of the file, this took minutes.
    for (const char* line :
         {"one line after the other\n", "\"one,\"\" line\n", "\"one \"line\" after\n", "x,\"a\"b\n"}) {
        std::string text = "a,b\n\"";
        while (text.size() < 5'000'000) text += line;
        EXPECT_LT(test::computing_time([&] { read_csv_file(std::move(text)); }), std::chrono::seconds(5)) << line;
    }
}

TEST(Csv, TellsWhatItWillTakeBeforeItTakesIt) {
    std::string text;
    while (text.size() < 1'000'000) text += ",,,,,,,,,1\n";
    std::size_t told = 0;
    const auto watch = [&](std::size_t size) {
        told = std::max(told, size);
        if (size > 4'000'000) throw Error("too much");
    };
    EXPECT_THROW(read_csv_file(text, {}, watch), Error);
    EXPECT_GT(told, 4'000'000U);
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
