#include "jobs/shares.h"

#include <fmt/format.h>

#include "base/text.h"

namespace tavro {

namespace {

// Leaves one person an eighth of the threads. Reads compute, and with more of them at once the processors would have
// no time for anybody else.
constexpr std::size_t kWeightOfRequests = 7;

// Whoever has many of a kind leaves the rest of it to other people, and at other providers to themselves.
PoolShares shares_of(std::string_view kind, std::string_view workspace, std::string_view person,
                     std::string_view connector) {
    PoolShares shares = {{std::string(kind), 1}, {fmt::format("{}\nof {}", kind, ascii_lower(person)), 2}};
    if (!connector.empty()) shares.push_back({fmt::format("{}\nto {}\n{}", kind, workspace, connector), 2});
    return shares;
}

}  // namespace

PoolShares request_shares(Asking asking, std::string_view person) {
    const auto* from = asking == Asking::agent ? "agents" : "pages";
    return {{std::string(kRequests), 0}, {fmt::format("{}\nof {}", from, ascii_lower(person)), kWeightOfRequests}};
}

PoolShares waiting_shares(std::string_view workspace, std::string_view person, std::string_view connector) {
    return shares_of("calls", workspace, person, connector);
}

PoolShares job_shares(std::string_view workspace, std::string_view person, std::string_view connector) {
    return shares_of("jobs", workspace, person, connector);
}

}  // namespace tavro
