#pragma once

#include <string_view>

#include "base/blocking_pool.h"

// Whose work may take how many of the server's threads. Requests that only read or write, calls that wait for others,
// and jobs are kept apart, so that a read finds a thread whoever waits, and a job while its callers do.
namespace tavro {

// What a person opens does not wait for what their agents read, nor one of their agents' clients for another. The
// person is empty where none is named: for the administrator and, on a machine of one's own, for its owner.
enum class Asking { agent, page };
PoolShares request_shares(Asking asking, std::string_view person, std::string_view client);

// Of a call that waits for a provider, a job or a person. The connector is empty when it is about none.
PoolShares waiting_shares(std::string_view workspace, std::string_view person, std::string_view connector);

PoolShares job_shares(std::string_view workspace, std::string_view person, std::string_view connector);

}  // namespace tavro
