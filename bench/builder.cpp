// The connector builder: the screen's question for its state, and how soon a waiting agent hears of an answer.

#include <signal.h>

#include <future>
#include <thread>

#include "bench.h"

namespace tavro::bench {

namespace {

using Clock = std::chrono::steady_clock;

Json report(const Json& session, const char* kind, const Json& result) {
    return {{"session", session}, {"report", {{"kind", kind}, {"result", result}}}};
}

// An agent whose call waits until the person has chosen how to sign in.
struct WaitingAgent {
    Json session;
    std::future<Clock::time_point> answered;
};

WaitingAgent waiting_agent(Server& server) {
    const Json session =
        server.call("connector_builder_open", {{"name", "Crm"}, {"domain", "crm.localhost"}}).at("session");
    server.call("connector_builder_step", report(session, "docs", {{"docs_url", "https://docs.example"}}));
    const Json method = {
        {"kind", "token"}, {"label", "Token"}, {"how_to_get_url", "https://docs.example"}, {"how_to_get_summary", "."}};
    auto answered = std::async(std::launch::async, [=, &server] {
        server.call("connector_builder_step", report(session, "auth_methods", {{"methods", Json::array({method})}}));
        return Clock::now();
    });
    while (server.call("connector_builder_app", {{"session", session}}).at("phase") != "auth_choice")
        std::this_thread::sleep_for(1ms);
    return {session, std::move(answered)};
}

// From the sending of the answer to the end of the agent's call.
Clock::duration time_to_wake(Server& server) {
    auto agent = waiting_agent(server);
    const auto sent = Clock::now();
    server.call("connector_builder_app",
                {{"session", agent.session}, {"op", "answer"}, {"step", "auth"}, {"index", 0}});
    return agent.answered.get() - sent;
}

}  // namespace

void measure_builder() {
    Server server(Environment{{"TAVRO_BUILDER_WAIT_MS", "60000"}});
    print_row("a waiting step after the answer", collect(100, [&] { return time_to_wake(server); }));
    std::vector<WaitingAgent> others;
    for (int i = 0; i < 100; ++i) others.push_back(waiting_agent(server));
    print_row("the same while 100 other sessions wait", collect(100, [&] { return time_to_wake(server); }));
    const Json state = {{"session", others.front().session}};
    print_row("the screen's state", repeat(1000, [&] { server.call("connector_builder_app", state); }));
    server.signal(SIGTERM);
}

}  // namespace tavro::bench
