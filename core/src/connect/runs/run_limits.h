#pragma once

#include <chrono>
#include <cstdint>

// How long one run of a stream may take, and how many calls it may make. The time that its code may compute, waiting
// not counted, is a setting: `ConnectorSettings::computing_time`.
namespace tavro {

// For code that runs in a tab of the site, from the request to the person's browser until its reply.
inline constexpr std::chrono::minutes kTimeInPage{2};

inline constexpr std::int64_t kUsualCalls = 200, kMostCalls = 1000;  // `max_pages` chooses within the second
inline constexpr unsigned kTrialCalls = 2;                           // in a dry run or a test

}  // namespace tavro
