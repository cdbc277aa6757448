#include "connections/token_cache.h"

#include <gtest/gtest.h>

namespace tavro::test {
namespace {

using namespace std::chrono_literals;

// Some services answer a token that has ended as they answer a stranger, with fewer records.
TEST(Tokens, EndWhileTheMachineSleeps) {
    const auto start = Clock::now();
    auto time = start;
    TokenCache tokens([&] { return time; });
    int requests = 0;
    const SignIn sign_in{{"default", "crm", "default"}, {}, [&](std::stop_token) {
                             return AccessToken{std::to_string(++requests), deadline_after(1h)};
                         }};
    for (const auto& [passed, token] : {std::pair(0h, "1"), {-5h, "1"}, {8h, "2"}}) {
        time = start + passed;
        EXPECT_EQ(tokens.token(sign_in, {}, {}).value, token);
    }
}

}  // namespace
}  // namespace tavro::test
