// The desktop application's window. It takes a browser to drive a page, so window.mjs measures and prints the rows.

#include "bench.h"
#include "support/programs.h"

namespace tavro::bench {

void measure_window() {
    const auto result = run_process({"sh", "-c", R"(TAVRO_BUILD="$0" exec node "$1" 2>&1)", test::built_file(""),
                                     test::source_file("bench/window.mjs")});
    fmt::print("{}", result.output);
    if (result.status != 0) throw Error("bench/window.mjs failed");
}

}  // namespace tavro::bench
