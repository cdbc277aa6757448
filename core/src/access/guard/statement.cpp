#include "guard/statement.h"

#include <fmt/format.h>

namespace tavro {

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

}  // namespace tavro
