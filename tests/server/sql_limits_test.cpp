#include <fmt/format.h>
#include <gmock/gmock.h>
#include <signal.h>

#include <atomic>
#include <fstream>
#include <future>

#include "support/agent.h"
#include "support/eventually.h"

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
        EXPECT_EQ(server.wait(), 0) << server.output();
        EXPECT_LT(Clock::now() - signalled, 10s) << tool;
    }
}

TEST(SqlFromOutside, LeavesOthersTheirMemoryHoweverMuchOnePersonTakes) {
    ServerProcess server(Environment{{"CORE_DEFAULT_RIGHTS", "read"}});
    ASSERT_TRUE(server.healthy()) << server.output();
    const auto values = [](int count, int size) {
        return fmt::format(
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT {}), v AS MATERIALIZED (SELECT i, "
            "zeroblob({}+i)||'' AS value FROM n) ",
            count, size);
    };
    // Each holds 190 MB for as long as it may run.
    const std::string endless =
        values(950, 200'000) + "SELECT count(*) FROM v a, v b, v c, v d WHERE a.i+b.i+c.i+d.i<0";
    std::atomic<bool> done = false;
    std::vector<std::future<void>> greedy;
    std::atomic<int> refused = 0;
    for (int i = 0; i < 5; ++i) {
        greedy.push_back(std::async(std::launch::async, [&] {
            Agent agent(server, "greedy@example.com");
            while (!done)
                refused += json_text(agent.call("sql_query", {{"sql", endless}})).find("all that you run") !=
                           std::string::npos;
        }));
    }
    EXPECT_TRUE(eventually([&] { return refused > 0; }));
    ASSERT_TRUE(server.healthy()) << server.output();
    Agent other(server, "other@example.com");
    for (int i = 0; i < 5; ++i) {
        const auto answer =
            other.call("sql_query", {{"sql", values(100, 500'000) + "SELECT count(DISTINCT value) FROM v"}});
        EXPECT_THAT(json_text(answer), testing::HasSubstr("[[100]]"));
    }
    done = true;
    // The statements that still run end with it.
    server.signal(SIGTERM);
}

}  // namespace
}  // namespace tavro::test
