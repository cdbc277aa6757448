// A script by itself, without a provider or a table.

#include "bench.h"
#include "sandbox/run.h"

namespace tavro::bench {

void measure_sandbox() {
    constexpr auto kCode = "function run(ctx) { for (let id = 0; id < 100000; id++) ctx.emit({id, name: 'n' + id}); }";
    MemoryShares memory(std::int64_t{1} << 30, sandbox::kUsualMemoryLimit);
    print_row("a script emits 100,000 small records", repeat(5, [&] {
                  const auto outcome = sandbox::run_script(kCode, {.memory = {memory, "ana"}});
                  if (outcome.records.size() != 100'000) throw Error(outcome.error.value_or("records are missing"));
              }));
}

}  // namespace tavro::bench
