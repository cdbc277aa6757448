// Site learning with a companion that answers at once, and what idle companions cost.

#include "base/crypto.h"
#include "bench.h"
#include "support/companion.h"

namespace tavro::bench {

namespace {

// The labels of the printed rows repeat these numbers as fixed text ("400 exchanges, 200 secrets",
// "200 idle companions"), so they have to change together.
constexpr int kExchanges = 400, kVaultValues = 200, kIdleCompanions = 200;

Json recorded_call(int number, const Json& vault) {
    std::string body = "[";
    // Entries are added until the body has at least 8192 characters. Each carries one value of the
    // vault, beginning at the call's own number and wrapping around: call 199 starts with v199 and
    // goes on with v0.
    for (int i = 0; body.size() < 8192; ++i)
        body += fmt::format(R"({{"id":"{}","name":"Customer {}","key":{}}},)", random_hex(8), i,
                            json_text(vault.at(fmt::format("v{}", (number + i) % kVaultValues))));
    return {{"t0", number},
            {"url", fmt::format("https://shop.example/api/orders?page={}", number)},
            {"status", 200},
            {"ctype", "application/json"},
            {"req_headers", {{"Accept", "*/*"}, {"X-Requested-With", "XHR"}, {"Cookie", "a=b"}}},
            {"res_body", body}};
}

// Gives the id of a demonstration that is full and done.
Json demonstrate(Server& server, test::Companion& browser) {
    // The session has to be started first, because its id goes into each of the three messages
    // below.
    const Json id = server.call("site_learn_start", {{"site", "https://shop.example"}}).at("session");
    Json vault, calls;
    for (int i = 0; i < kVaultValues; ++i) vault[fmt::format("v{}", i)] = random_hex(20);
    for (int i = 0; i < kExchanges; ++i) calls.push_back(recorded_call(i, vault));
    browser.tell({{"t", "vault"}, {"session", id}, {"vault", vault}});
    browser.tell({{"t", "rec"}, {"session", id}, {"calls", calls}, {"events", std::vector<Json>(600, Json::object())}});
    browser.tell({{"t", "phase"}, {"session", id}, {"phase", "done"}});
    return id;
}

void measure_site_learning() {
    Server server(Environment{{"TAVRO_ALLOW_LOCAL", "1"}});
    test::Companion browser(server.url(""));
    // The companion gives a fixed answer, so no time of a real site enters the figure for
    // site_learn_try.
    browser.on_call([](const Json&) { return test::fetched(200, R"({"items":[1,2,3]})"); });
    const auto id = demonstrate(server, browser);
    // The arguments come by value, since the session is added to them here. Each tool is then
    // called over one connection for two seconds.
    const auto row = [&](std::string_view what, const char* tool, Json arguments) {
        arguments["session"] = id;
        print_row(what, load(server.port(), tool_call(tool, arguments), 1, 2s));
    };
    row("site_learn_try", "site_learn_try", {{"url", "https://shop.example/api/orders"}, {"endpoint", "orders"}});
    row("site_learn_status, 400 exchanges, 200 secrets", "site_learn_status", {{"wait", false}});
    row("site_learn_calls, searching all of them", "site_learn_calls", {{"contains", "nowhere"}});
}

void measure_idle_companions() {
    Server server;
    test::SocketCaller caller;
    print_memory("memory without a companion", server.pid(), "VmRSS");
    for (int i = 0; i < kIdleCompanions; ++i) {
        const auto browser = caller.call(server.url("/hub"), {{"authorization", "Bearer " + test::kServiceToken},
                                                              {"x-tavro-person", fmt::format("p{}@example.com", i)}});
        // Waiting for an answer to the ping makes sure that the server has taken up this companion
        // before the next one connects.
        browser->send(R"({"t":"ping"})");
        browser->receive();
    }
    print_memory("memory with 200 idle companions", server.pid(), "VmRSS");
    // Linux lists one entry in this folder for each thread of the process, so counting the entries
    // counts the threads.
    const std::filesystem::directory_iterator threads(fmt::format("/proc/{}/task", server.pid()));
    fmt::print("{:<52} {:>12}\n", "threads with 200 idle companions", std::ranges::distance(threads));
}

}  // namespace

// Each part starts a server of its own, so the recorded demonstration does not count in the memory
// of the idle companions.
void measure_companions() {
    measure_site_learning();
    measure_idle_companions();
}

}  // namespace tavro::bench
