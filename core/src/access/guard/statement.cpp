#include "guard/statement.h"

#include <fmt/format.h>

namespace tavro {

namespace {

// How many steps of SQLite's machine go between two looks at the clock.
constexpr int kClockSteps = 10'000;

}  // namespace

void bind_parameters(db::Statement& statement, const Json& parameters) {
    const std::size_t needed = statement.parameters();
    if (parameters.size() != needed) {
        throw db::Error(fmt::format("Wrong number of parameters passed to query. Got {}, needed {}",
                                    std::min(parameters.size(), needed + 1), needed),
                        SQLITE_RANGE);
    }
    int position = 0;
    for (const auto& value : parameters) statement.bind(++position, value);
}

void set_time_limit(db::Connection& db, std::chrono::seconds limit) {
    const auto deadline = std::chrono::steady_clock::now() + limit;
    db.set_progress(kClockSteps, [deadline] { return std::chrono::steady_clock::now() > deadline; });
}

}  // namespace tavro
