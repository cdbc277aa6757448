/*
 * Starts the real server for a measurement, talks to its tools and prints the results as aligned
 * rows. Calls made through Server::call are checked for success, whereas tool_call only builds the
 * request text for the load generator. Both wrap the same message, so they ask the server in the
 * same way.
 */
#include "bench.h"

#include <fstream>

namespace tavro::bench {

namespace {

// insert leaves keys that are already there, so a caller's own value wins over these defaults.
Environment with_local_person(Environment environment) {
    environment.insert({{"CORE_LOCAL", "1"}, {"CORE_DEFAULT_RIGHTS", "read,write,schema"}});
    return environment;
}

}  // namespace

Json table_definition(const std::string& name, int columns) {
    // The key counts as a column: 10 gives id and c1 to c9.
    Json definition = {{{"name", "id"}, {"type", "integer"}}};
    for (int c = 1; c < columns; ++c) definition.push_back({{"name", fmt::format("c{}", c)}});
    return {{"name", name}, {"columns", definition}, {"primary_key", {"id"}}};
}

std::string tool_message(const std::string& tool, const Json& arguments) {
    return json_text({{"id", 1}, {"method", "tools/call"}, {"params", {{"name", tool}, {"arguments", arguments}}}});
}

void print_row(std::string_view what, const Timing& timing) {
    // The figures are the rate per second, the median and the 99th percentile.
    fmt::print("{:<52} {:>12.0f} {:>12.3f} {:>12.3f}\n", what, timing.per_second(), timing.percentile(50),
               timing.percentile(99));
    // Shows each row at once, even when the output goes to a pipe and the next subject runs long.
    std::fflush(stdout);
}

double memory(pid_t pid, const std::string& name) {
    std::ifstream status(fmt::format("/proc/{}/status", pid));
    std::string word;
    double kilobytes = 0;
    // Reads word by word up to the name with its colon. If the name is missing, the stream has
    // failed, the number stays 0 and the result is 0 MB.
    while (status >> word && word != name + ":") {
    }
    status >> kilobytes;
    return kilobytes / 1024;
}

void print_memory(std::string_view what, pid_t pid, const std::string& name) {
    fmt::print("{:<52} {:>9.1f} MB\n", what, memory(pid, name));
}

std::string tool_call(const std::string& tool, const Json& arguments) {
    return http_request("POST", "/mcp", test::kServiceToken, tool_message(tool, arguments));
}

Server::Server(Environment environment) : ServerProcess(with_local_person(std::move(environment))) {
    // The output of the process goes into the error, because it is the best hint at why the start
    // failed.
    if (!healthy()) throw Error("the server did not start: " + output());
}

std::filesystem::path Server::data() const { return folder(); }

Json Server::call(const std::string& tool, const Json& arguments) {
    const auto response = send("POST", "/mcp", test::kServiceToken, tool_message(tool, arguments));
    auto answer = parse_json(response.body).value_or(Json());
    // A tool can fail in two ways: with no result at all, or with a result marked isError.
    if (!answer.contains("result") || answer["result"].value("isError", false))
        throw Error(fmt::format("{} was refused: {}", tool, response.body));
    return std::move(answer["result"]["structuredContent"]);
}

}  // namespace tavro::bench
