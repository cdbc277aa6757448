#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tavro {

struct ProcessResult {
    int status;  // the exit status; 128 + the signal's number for a killed program
    std::string output;
};

// Runs a program found on PATH, hands it the input and waits. What it writes on standard error is dropped. Fails with
// the system's reason when the program cannot be started.
ProcessResult run_process(const std::vector<std::string>& arguments, std::string_view input = {});

}  // namespace tavro
