// Starts the server and measures it from outside. Prints a table; fails nothing.

#include <fmt/format.h>
#include <signal.h>

#include <fstream>

#include "load.h"
#include "support/server.h"

namespace {

using namespace tavro;
using namespace std::chrono_literals;

void print_row(std::string_view what, const bench::Timing& timing) {
    fmt::print("{:<44} {:>12.0f} {:>12.3f} {:>12.3f}\n", what, timing.per_second(), timing.percentile(50),
               timing.percentile(99));
}

// A value of the process's status, in MB.
double memory(pid_t pid, const std::string& name) {
    std::ifstream status(fmt::format("/proc/{}/status", pid));
    std::string word;
    double kilobytes = 0;
    while (status >> word && word != name + ":") {
    }
    status >> kilobytes;
    return kilobytes / 1024;
}

void make_tables(Store& store, int count) {
    with_writer(store, "bench", [&](db::Connection& db) {
        for (int i = 0; i < count; ++i)
            db.run(fmt::format("CREATE TABLE IF NOT EXISTS t{}(id INTEGER PRIMARY KEY, a, b, c, d, e, f, g, h)", i));
    });
}

void measure_store(const std::filesystem::path& folder) {
    Store store(folder, "default", test::kMasterKey);
    make_tables(store, 150);
    print_row("open a reader (150 tables)", bench::repeat(500ms, [&] { store_reader(store); }));
    print_row("one small write", bench::repeat(500ms, [&] {
                  with_writer(store, "bench", [](db::Connection& db) { db.run("INSERT INTO t0(a) VALUES('x')"); });
              }));
}

}  // namespace

int main() {
    fmt::print("{:<44} {:>12} {:>12} {:>12}\n", "", "per second", "median ms", "99 % ms");
    const test::TempFolder data;
    measure_store(data.path());

    const test::Environment environment = {{"TAVRO_DATA_DIR", data.path()}, {"CORE_LOCAL", "1"}};
    print_row("start to healthy", bench::repeat(2s, [&] { test::ServerProcess(environment).healthy(); }));

    test::ServerProcess server(environment);
    server.healthy();
    const double idle = memory(server.pid(), "VmRSS");
    print_row("/health, 64 connections", bench::load(server.port(), bench::http_request("GET", "/health", ""), 64, 2s));
    fmt::print("\nmemory: {:.1f} MB idle, {:.1f} MB at most\n", idle, memory(server.pid(), "VmHWM"));
}
