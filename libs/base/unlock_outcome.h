#pragma once

#include <cstddef>
#include <string>

namespace tavro {

// How the server's command `vault-unlock` ends. The desktop application runs the command as a program, so both take
// from here what its exit status and its last line of output mean.
struct UnlockOutcome {
    enum Status { unlocked = 0, refused = 2, unanswered = 3 } status;
    std::string text;  // on standard output the share; on standard error why there is none

    static constexpr std::size_t kShareLength = 43;
    // The account service and the person may both fail to answer. This text stands for the person.
    static constexpr const char* kNotFinished = "the sign-in was not finished in time";
};

}  // namespace tavro
