// A hosted agent's calls through the vendor's relay, which this program plays.

#include <algorithm>

#include "bench.h"
#include "link/link_file.h"
#include "support/peer.h"

namespace tavro::bench {

namespace {

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

// Keeps so many calls in flight for that long. Fails on an answer without the row.
Timing relay_load(test::Conversation& relay, const std::string& message, std::size_t in_flight,
                  std::chrono::milliseconds duration) {
    // The place in this list is the id of the message, so an answer finds the time it was sent
    // even when answers come back in another order.
    std::vector<Clock::time_point> sent;
    const auto send = [&] {
        // The time is taken before the message is built and sent, so both count towards the call.
        sent.push_back(Clock::now());
        relay.send(json_text({{"id", sent.size() - 1}, {"method", "POST"}, {"path", "/mcp"}, {"body", message}}));
    };
    while (sent.size() < in_flight) send();
    Timing timing;
    // Each answer adds one time and, until the duration is over, one new call, so the number in
    // flight stays the same. After that nothing is sent and the loop ends once the last call is
    // answered. There must be at least one call in flight, because sent.front() is read.
    while (timing.milliseconds.size() < sent.size()) {
        const auto answer = relay.receive();
        if (answer.find("the value") == answer.npos) throw Error("the relayed call failed: " + answer);
        const std::size_t id = parse_json(answer).value().at("id");
        timing.milliseconds.push_back(Milliseconds(Clock::now() - sent.at(id)).count());
        if (Clock::now() < sent.front() + duration) send();
    }
    // Runs to the last answer, so the calls that were still open when the duration ended are
    // counted in full.
    timing.seconds = std::chrono::duration<double>(Clock::now() - sent.front()).count();
    std::ranges::sort(timing.milliseconds);
    return timing;
}

}  // namespace

void measure_relay() {
    const test::Peer vendor(test::Reply::websocket());
    const test::TempFolder data;
    // The link has to be in the folder before the server starts on it, since the test then waits
    // for the server to open the socket to the vendor.
    LinkFile(data.path(), test::kMasterKey).change([](Json& stored) {
        stored = {{"refresh", "r"}, {"access", "a"}, {"access_exp", 1e12}};
    });
    Server server({{"TAVRO_DATA_DIR", data.path()}, {"TAVRO_GATEWAY_AUTH", vendor.url()}});
    const Json columns = {{{"name", "id"}, {"type", "integer"}}, {{"name", "label"}}};
    server.call("table_define", {{"name", "items"}, {"columns", columns}, {"primary_key", {"id"}}});
    // The label is the text that relay_load() looks for in each answer.
    server.call("table_upsert",
                {{"table", "items"}, {"key_columns", {"id"}}, {"rows", {{{"id", 7}, {"label", "the value"}}}}});

    const auto query = tool_message("sql_query", {{"sql", "SELECT * FROM items WHERE id = ?"}, {"params", {7}}});
    const auto relay = vendor.wait_for_socket();
    // Both rows use the same socket, and the ids begin at 0 again in the second. That works
    // because relay_load() returns only when it has an answer to each call, so none is left over
    // to be mistaken for a new one.
    print_row("sql_query by key through the relay", relay_load(*relay, query, 1, 1s));
    print_row("sql_query through the relay, 8 in flight", relay_load(*relay, query, 8, 2s));
}

}  // namespace tavro::bench
