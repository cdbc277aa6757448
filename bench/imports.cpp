// The upload and the import of a large file.

#include "bench.h"

namespace tavro::bench {

namespace {

// 100,000 lines of 10 columns, 25 MB, with keys in no order.
std::string large_csv() {
    std::string csv = "id;day;amount;quantity;paid;client;city;note;at;product\n";
    for (int i = 0; i < 100'000; ++i) {
        csv += fmt::format(
            "k-{};{}/03/2024;1 234,{};{};yes;Client number {} of a company with a long name;Saint-Germain-en-Laye {};a "
            "remark on line {} that somebody wrote by hand, and some more text;2024-03-05 14:30:00;product {} of the "
            "catalogue\n",
            i * 7919L % 100'003, 1 + i % 28, 10 + i % 90, i % 50, i, i, i, i);
    }
    return csv;
}

}  // namespace

void measure_imports() {
    Server server;
    Json columns = Json::array();
    // The names are those of the header in large_csv(), in the same order.
    for (const auto& [name, type] : {std::pair{"id", "text"},
                                     {"day", "date"},
                                     {"amount", "real"},
                                     {"quantity", "integer"},
                                     {"paid", "boolean"},
                                     {"client", "text"},
                                     {"city", "text"},
                                     {"note", "text"},
                                     {"at", "datetime"},
                                     {"product", "text"}})
        columns.push_back({{"name", name}, {"type", type}});
    server.call("table_define", {{"name", "sales"}, {"columns", columns}, {"primary_key", {"id"}}});
    const auto url = server.call("file_upload_request", {{"name", "sales"}})["upload_url"].get<std::string>();
    // Built before the clock starts, so that making the text does not count as upload.
    const auto csv = large_csv();
    // The time limit is checked only before a call. With 1 ms the first upload starts, outlasts
    // the limit and is the only one.
    print_row(fmt::format("upload of {} MB", csv.size() / 1'000'000), repeat(1ms, [&] {
                  net::HttpClient().send({.method = "PUT", .url = url + "?name=sales.csv", .headers = {}, .body = csv});
              }));
    // The dry run goes first, before the real import has put any rows into the table.
    for (const bool dry_run : {true, false}) {
        const Json import = {{"file", "sales.csv"}, {"table", "sales"}, {"key_columns", {"id"}}, {"dry_run", dry_run}};
        print_row(dry_run ? "import of that file, dry run" : "import of that file, with history",
                  repeat(1ms, [&] { server.call("import_run", import); }));
    }
    // VmHWM is the highest resident memory since the process began, so it covers the upload and
    // both imports.
    print_memory("memory at most", server.pid(), "VmHWM");
}

}  // namespace tavro::bench
