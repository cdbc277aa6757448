// A workspace by itself, without a server.

#include "bench.h"
#include "transforms/script_functions.h"

namespace tavro::bench {

namespace {

void make_tables(Store& store, int count) {
    with_writer(store, "bench", [&](db::Connection& db) {
        for (int i = 0; i < count; ++i)
            db.run(fmt::format("CREATE TABLE IF NOT EXISTS t{}(id INTEGER PRIMARY KEY, a, b, c, d, e, f, g, h)", i));
    });
}

}  // namespace

void measure_store() {
    const test::TempFolder folder;
    Store store(folder.path(), "default", test::kMasterKey, script_functions());
    make_tables(store, 150);
    print_row("open a reader (150 tables)", repeat(500ms, [&] { store_reader(store); }));
    print_row("one small write", repeat(500ms, [&] {
                  with_writer(store, "bench", [](db::Connection& db) { db.run("INSERT INTO t0(a) VALUES('x')"); });
              }));
}

}  // namespace tavro::bench
