#include <gmock/gmock.h>
#include <signal.h>

#include <fstream>
#include <future>
#include <thread>

#include "db/memory.h"
#include "support/agent.h"
#include "support/server_state.h"

namespace tavro::test {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Clock ticks that the process has spent in its own code.
long busy_ticks(pid_t pid) {
    constexpr int kFieldsBefore = 13;
    std::ifstream stat("/proc/" + std::to_string(pid) + "/stat");
    std::string skipped;
    for (int i = 0; i < kFieldsBefore; ++i) stat >> skipped;
    long ticks = 0;
    stat >> ticks;
    return ticks;
}

TEST(SqlFromOutside, EndsWhenTheServerStops) {
    const std::string endless =
        "SELECT instr(printf('%.*c',20000000+id,'a'), printf('%.*c',2000000,'a')||'b') FROM notes";
    const std::vector<std::pair<std::string, Json>> calls = {
        {"sql_query", {{"sql", endless}}},
        {"sql_execute", {{"sql", "INSERT INTO notes(id) " + endless}}},
        {"view_define", {{"name", "slow"}, {"sql", endless}, {"materialize", true}}},
    };
    for (const auto& [tool, arguments] : calls) {
        ServerProcess server(Environment{{"CORE_DEFAULT_RIGHTS", "read,write,schema"}});
        ASSERT_TRUE(server.healthy()) << server.output();
        Agent agent(server, "ana@example.com");
        agent.call("table_define",
                   {{"name", "notes"}, {"columns", {{{"name", "id"}, {"type", "integer"}}}}, {"primary_key", {"id"}}});
        ASSERT_EQ(agent.call("sql_execute", {{"sql", "INSERT INTO notes(id) VALUES(1)"}})["rows_affected"], 1);

        const auto before = busy_ticks(server.pid());
        auto answer = std::async(std::launch::async, [&] { return json_text(agent.call(tool, arguments)); });
        while (busy_ticks(server.pid()) < before + 20 && answer.wait_for(5ms) == std::future_status::timeout) {
        }
        const auto signalled = Clock::now();
        server.signal(SIGTERM);
        EXPECT_THAT(answer.get(), testing::HasSubstr("the server is stopping")) << tool;
        EXPECT_LT(Clock::now() - signalled, 10s) << tool;
        EXPECT_EQ(server.wait(), 0) << server.output();
    }
}

TEST(SqlFromOutside, LeavesOthersTheirMemoryHoweverMuchOnePersonTakes) {
    Server server;
    server.settings.default_rights = {"read"};
    std::promise<void> taken, released;
    // Counts as a statement that holds all that its person may have. To fill so much memory could take a busy machine
    // longer than a statement may run.
    const std::jthread greedy([&] {
        const db::WorkFor person("greedy@example.com");
        db::MemoryAccount statement;
        while (statement.take(8 << 20)) {
        }
        taken.set_value();
        released.get_future().wait();
    });
    taken.get_future().wait();
    const auto told = [&](const std::string& person) {
        return server.told_to(person, "sql_query", R"j({"sql":"SELECT octet_length(zeroblob(30000000)||'')"})j");
    };
    EXPECT_THAT(told("greedy@example.com"), testing::HasSubstr("all that you run"));
    EXPECT_THAT(told("other@example.com"), testing::HasSubstr("[[30000000]]"));
    released.set_value();
}

}  // namespace
}  // namespace tavro::test
