#include "jobs/shares.h"

#include <fmt/format.h>

#include "base/text.h"

namespace tavro {

namespace {

// Leave one client an eighth of the threads, and all clients of one person a quarter. Reads compute, and with more of
// them at once the processors would have no time for anybody else.
constexpr std::size_t kWeightOfPerson = 3, kWeightOfClient = 4;

// Whoever has many of a kind leaves the rest of it to other people, and at other providers to themselves.
PoolShares shares_of(std::string_view kind, std::string_view workspace, std::string_view person,
                     std::string_view connector) {
    PoolShares shares = {{std::string(kind), 1}, {fmt::format("{}\nof {}", kind, ascii_lower(person)), 2}};
    if (!connector.empty()) shares.push_back({fmt::format("{}\nto {}\n{}", kind, workspace, connector), 2});
    return shares;
}

}  // namespace

PoolShares request_shares(Asking asking, std::string_view person, std::string_view client) {
    const auto of_person = fmt::format("{}\nof {}", asking == Asking::agent ? "agents" : "pages", ascii_lower(person));
    return {{of_person, kWeightOfPerson}, {fmt::format("{}\nthrough {}", of_person, client), kWeightOfClient}};
}

PoolShares waiting_shares(std::string_view workspace, std::string_view person, std::string_view connector) {
    return shares_of("calls", workspace, person, connector);
}

PoolShares job_shares(std::string_view workspace, std::string_view person, std::string_view connector) {
    return shares_of("jobs", workspace, person, connector);
}

}  // namespace tavro
