#include "jobs/shares.h"

#include <fmt/format.h>

#include "base/text.h"

namespace tavro {

namespace {

// Leaves one person an eighth of the threads. Reads compute, and with more of them at once the processors would have
// no time for anybody else.
constexpr std::size_t kWeightOfRequests = 7;

// The wider a share, the more it may take, so that neither a person nor a provider uses up what others have of it.
PoolShares shares_of(std::string_view kind, std::string_view workspace, std::string_view person,
                     std::string_view connector) {
    PoolShares shares = {{std::string(kind), 1}, {fmt::format("{}\nof {}", kind, ascii_lower(person)), 2}};
    if (!connector.empty()) {
        const auto provider = fmt::format("{}\nto {}\n{}", kind, workspace, connector);
        shares.push_back({provider, 2});
        shares.push_back({fmt::format("{}\nof {}", provider, ascii_lower(person)), 4});
    }
    return shares;
}

}  // namespace

PoolShares request_shares(std::string_view person) {
    return {{std::string(kRequests), 0}, {fmt::format("{}\nof {}", kRequests, ascii_lower(person)), kWeightOfRequests}};
}

PoolShares waiting_shares(std::string_view workspace, std::string_view person, std::string_view connector) {
    return shares_of("calls", workspace, person, connector);
}

PoolShares job_shares(std::string_view workspace, std::string_view person, std::string_view connector) {
    return shares_of("jobs", workspace, person, connector);
}

}  // namespace tavro
