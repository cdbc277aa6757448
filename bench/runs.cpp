// Runs of a connector's streams against a provider on loopback, with records of 10 columns and of 60.

#include "bench.h"
#include "support/connector_spec.h"
#include "support/peer.h"

namespace tavro::bench {

namespace {

// 100 pages of 1,000 make the 100,000 records in the names of the rows.
constexpr int kPages = 100, kPageSize = 1000;
// 50 pages of kPageSize make 50,000 records. In the rare form each page fills the column with its
// own number, so there must not be more pages than columns. Columns 50 to 59 stay empty there.
constexpr int kWidePages = 50, kWideColumns = 60;

// Page 2 with a size of 1,000 holds the records 2,000 to 2,999. Shuffled, only the id changes:
// 100,003 is a prime above the 100,000 records, so the ids stay distinct but jump about, such as
// 95028 for record 12 and 2944 for record 13.
std::string page_text(int page, int size, bool shuffled = false) {
    std::string text = "[";
    for (int i = page * size; i < (page + 1) * size; ++i) {
        text += fmt::format(
            R"({}{{"id":"k-{}","name":"Client number {}","email":"client{}@example.com","city":"Saint-Germain {}",)"
            R"("amount":{}.25,"quantity":{},"paid":true,"day":"2024-03-05","at":"2024-03-05T14:30:00Z",)"
            R"("note":"a remark that somebody wrote by hand"}})",
            text.size() > 1 ? "," : "", shuffled ? i * 7919L % 100'003 : i, i, i, i % 500, i % 900, i % 50);
    }
    return text + "]";
}

// Each record has a value in all columns, or in one alone, which no record before those of its thousand had.
std::string wide_page_text(int page, bool rare) {
    std::string text = "[";
    for (int i = page * kPageSize; i < (page + 1) * kPageSize; ++i) {
        text += fmt::format(R"({}{{"id":"k-{}","name":"Client number {}")", text.size() > 1 ? "," : "", i, i);
        // With `rare`, page 3 writes property_3 and no other property, so each page brings a
        // column that the pages before it left empty.
        for (int column = 0; column < kWideColumns; ++column)
            if (!rare || column == page) text += fmt::format(R"(,"property_{}":"value {}")", column, i % 900);
        text += "}";
    }
    return text + "]";
}

// Makes all the texts beforehand, so that the provider only looks one up during a run. The request
// must carry a page number below `count`: at() throws on a higher one.
test::Peer::Script all_pages(int count, const std::function<std::string(int)>& text_of) {
    std::vector<std::string> pages;
    for (int page = 0; page < count; ++page) pages.push_back(text_of(page));
    return [pages = std::move(pages)](const test::KeptRequest& request) {
        return test::Reply::text(pages.at(std::stoul(request.parameter("page"))));
    };
}

// Reads so many pages and hands each to `emit`, which is JavaScript.
std::string code(const std::string& path, int pages, std::string_view emit) {
    // The doubled braces are fmt's way to write one, so the script passes {page}, the parameter
    // that all_pages() reads. `pages` must not be more than the provider has under that path.
    return fmt::format(
        "function run(ctx) {{ for (let page = 0; page < {}; page++) {{ "
        "const records = ctx.http.get('{}', {{page}}).json; {}; }} }}",
        pages, path, emit);
}

// Five of the columns get a type other than text, so a run also includes the conversion of their
// values. The columns added to the mapping have the same names as the fields in page_text().
Json stream(const std::string& name, const std::string& path, int pages, std::string_view emit) {
    Json stream = test::stream_spec(
        name, R"({"types":{"amount":"real","quantity":"integer","paid":"boolean","day":"date","at":"datetime"}})");
    for (const char* column : {"email", "city", "amount", "quantity", "paid", "day", "at", "note"})
        stream["mapping"][column] = column;
    stream["code"] = code(path, pages, emit);
    return stream;
}

Json wide_stream(const std::string& name) {
    Json stream = test::stream_spec(name);
    for (int column = 0; column < kWideColumns; ++column)
        stream["mapping"][fmt::format("property_{}", column)] = fmt::format("property_{}", column);
    // The name is also the path, so a stream made here needs a name that the provider serves:
    // /wide or /rare.
    stream["code"] = code("/" + name, kWidePages, "ctx.emit(records)");
    return stream;
}

// Throws unless the run ended with "ok", since a failed run also gives an answer and would
// otherwise be timed as a good one.
void run(Server& server, const char* stream, bool dry_run) {
    const auto answer = server.call("connector_run", {{"connector", "crm"}, {"stream", stream}, {"dry_run", dry_run}});
    if (answer["status"] != "ok") throw Error("the run did not end well: " + json_text(answer));
}

void define(Server& server, const test::Peer& provider) {
    auto spec = test::connector_spec(provider.url());
    // "beside" reads the same pages as "paged" but is a stream of its own, kept for the load that
    // runs during the upserts. "single" hands over its 10,000 records one at a time, where the
    // others emit whole pages.
    spec["streams"] = {stream("paged", "/pages", kPages, "ctx.emit(records)"),
                       stream("shuffled", "/shuffled", kPages, "ctx.emit(records)"),
                       stream("beside", "/pages", kPages, "ctx.emit(records)"),
                       stream("single", "/pages", 10, "records.forEach(record => ctx.emit(record))"),
                       stream("small", "/small", 1, "ctx.emit(records)"),
                       wide_stream("wide"),
                       wide_stream("rare")};
    server.call("connector_define", {{"name", "crm"}, {"spec", spec}});
    server.call("table_define", {{"name", "notes"}, {"columns", {{{"name", "id"}}}}, {"primary_key", {"id"}}});
}

// The highest id in the history, which goes up when an entry is added. Comparing it before and
// after a run shows whether the run wrote any.
std::int64_t history_rows(Server& server) {
    return server.call("sql_query", {{"sql", "SELECT max(id) FROM _tavro_history"}})["rows"][0][0];
}

// The first function is the load in the background, the second the write beside it. Each upsert
// takes the next id, so it adds a row and does not meet one that is there.
Timing writes_beside_a_load(Server& server) {
    int id = 0;
    return repeat_beside(
        [&] { run(server, "beside", false); },
        [&] {
            server.call("table_upsert", {{"table", "notes"}, {"key_columns", {"id"}}, {"rows", {{{"id", ++id}}}}});
        });
}

}  // namespace

// The order matters: a stream's records are new only in its first real run, so each first load is
// measured once and before any row that needs the records to be there.
void measure_runs() {
    test::Peer provider;
    provider.on("/pages", all_pages(kPages, [](int page) { return page_text(page, kPageSize); }));
    provider.on("/shuffled", all_pages(kPages, [](int page) { return page_text(page, kPageSize, true); }));
    provider.on("/wide", all_pages(kWidePages, [](int page) { return wide_page_text(page, false); }));
    provider.on("/rare", all_pages(kWidePages, [](int page) { return wide_page_text(page, true); }));
    provider.on("/small", test::Reply::text(page_text(0, 20)));
    Server server(Environment{{"TAVRO_ALLOW_LOCAL", "1"}, {"TAVRO_JOB_WAIT_S", "300"}});
    define(server, provider);
    // Without a backup the daily one would fall into one of the measurements.
    server.send("POST", "/local/backup", test::kServiceToken);

    // VmRSS is the memory that the process holds at this moment. It is taken before any run, for
    // comparison with the peak below.
    print_memory("memory before a run", server.pid(), "VmRSS");
    print_row("dry run of one small page", repeat(200, [&] { run(server, "small", true); }));
    // Dry runs of the remaining six streams, so none of the first loads below is the first time
    // that its script runs. "small" has had its dry runs in the row above.
    for (const char* stream : {"paged", "shuffled", "beside", "single", "wide", "rare"}) run(server, stream, true);
    print_row("100,000 new records in pages of 1,000", repeat(1, [&] { run(server, "paged", false); }));
    // VmHWM is the highest that the resident memory has been since the process started, so the dry
    // runs count as well as the load.
    print_memory("memory at most", server.pid(), "VmHWM");
    const auto history = history_rows(server);
    print_row("the same full read, nothing changed", repeat(1, [&] { run(server, "paged", false); }));
    // The provider serves the same texts again, so the second read has nothing to record. This
    // check shows that the row above measured just that.
    if (history_rows(server) != history) throw Error("a read that changed nothing wrote history");
    print_row("10,000 records emitted one by one", repeat(1, [&] { run(server, "single", false); }));
    print_row("table_upsert of one row beside a first load", writes_beside_a_load(server));
    print_row("100,000 new records, keys in no order", repeat(1, [&] { run(server, "shuffled", false); }));
    // Nothing but the name differs between the two rounds. The first meets empty tables, and the
    // second reads the same records again, which makes them known.
    for (const char* reading : {"new", "known"}) {
        print_row(fmt::format("50,000 {} records of 60 fields", reading),
                  repeat(1, [&] { run(server, "wide", false); }));
        print_row(fmt::format("50,000 {} records with 60 rare fields", reading),
                  repeat(1, [&] { run(server, "rare", false); }));
    }
}

}  // namespace tavro::bench
