#pragma once

#include <fmt/format.h>

#include "load.h"
#include "support/server.h"

// What the subjects of the benchmark share. A subject is a file with one entry function and a row in main.cpp.
namespace tavro::bench {

using namespace std::chrono_literals;

void print_row(std::string_view what, const Timing& timing);

// A value of the process's status, such as VmRSS or VmHWM, in MB.
double memory(pid_t pid, const std::string& name);
void print_memory(std::string_view what, pid_t pid, const std::string& name);

// What `table_define` takes: a key `id` and the text columns c1, c2, and so on.
Json table_definition(const std::string& name, int columns = 10);

// An agent's tool call: its message, and the HTTP request that carries it, for `load`.
std::string tool_message(const std::string& tool, const Json& arguments);
std::string tool_call(const std::string& tool, const Json& arguments);

// The real program, healthy, for one local person who may read, write and change the schema.
class Server : public test::ServerProcess {
  public:
    // The environment adds to those settings or replaces them.
    explicit Server(Environment environment = {});

    // The folder of its workspaces, unless the environment named another.
    std::filesystem::path data() const;

    // Gives the tool's answer and throws its refusal, so that no row measures a failure.
    Json call(const std::string& tool, const Json& arguments);
};

}  // namespace tavro::bench
