// The move of a large workspace to another server.

#include <future>

#include "bench.h"
#include "support/export.h"

namespace tavro::bench {

namespace {

// The rows and their history make some 200 MB.
void fill(Server& server) {
    server.call("table_define", {{"name", "notes"}, {"columns", Json::array({{{"name", "body"}, {"type", "text"}}})}});
    for (int i = 0; i < 10; ++i) {
        server.call("sql_execute", {{"sql",
                                     "INSERT INTO notes(body) WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n "
                                     "LIMIT 20000) SELECT hex(randomblob(200)) FROM n"}});
    }
}

// Prints the time of the import, and that of the reads which run beside it.
void measure_import(Server& server, const test::Export& exported, std::string_view what) {
    const auto bytes = read_file(exported.file);
    net::Response answer;
    auto importing = std::async(std::launch::async, [&] {
        return repeat(1, [&] {
            answer = server.send("POST", "/admin/space/import?overwrite=1", test::kAdminToken, bytes,
                                 {{"x-transfer-key", exported.key()}});
        });
    });
    const auto reads = repeat(1s, [&] { server.call("sql_query", {{"sql", "SELECT 1"}}); });
    const auto timing = importing.get();
    if (answer.status != 200) throw Error(answer.body);
    print_row(what, timing);
    print_row("  reads meanwhile", reads);
    print_memory("  memory at most", server.pid(), "VmHWM");
}

}  // namespace

void measure_transfer() {
    Server source, target;
    fill(source);
    const test::TempFolder folder;
    std::optional<test::Export> exported;
    const auto timing = repeat(1, [&] { exported.emplace(source.data(), folder.path() / "space.export"); });
    if (exported->status != 0) throw Error(exported->errors);
    print_row(fmt::format("export of {} MB", file_size(exported->file) / 1'000'000), timing);

    print_memory("memory before the import", target.pid(), "VmHWM");
    measure_import(target, *exported, "import into an empty workspace");
    measure_import(target, *exported, "the same over itself, with its backup");
}

}  // namespace tavro::bench
