// Reads go on while the writer is busy or the disk is full, and what fails beside them is logged.

#include <gmock/gmock.h>
#include <spdlog/sinks/ringbuffer_sink.h>
#include <spdlog/spdlog.h>

#include <fstream>
#include <thread>

#include "base/text.h"
#include "provider/oauth_sign_in.h"
#include "support/full_disk.h"
#include "support/policy_space.h"
#include "support/server_state.h"

namespace tavro {
namespace {

using test::error_of;
using testing::HasSubstr;
using Texts = std::vector<std::string>;

// Collects what is logged while it lives.
class Log {
  public:
    Log() { spdlog::default_logger()->sinks().push_back(sink_); }
    ~Log() { spdlog::default_logger()->sinks().pop_back(); }
    std::string text() const { return join(sink_->last_formatted(), ""); }

  private:
    std::shared_ptr<spdlog::sinks::ringbuffer_sink_mt> sink_ = std::make_shared<spdlog::sinks::ringbuffer_sink_mt>(100);
};

struct ReadsUnderPolicy : testing::Test, test::Server {
    ReadsUnderPolicy() {
        test::create_policy_tables(store);
        person_set(store, "ana@example.com", Texts{"read"}, {});
        client = "chat";
        policy("p", "client", client, R"({"tables":{"people":{"columns":{"salary":"hide"}}}})");
        execute("INSERT INTO _tavro_questions(name,base) VALUES('q','SELECT count(*) AS value FROM people')");
    }

    std::optional<std::string> refusal(const std::string& tool, const Json& arguments) {
        return ask(caller, tool, arguments).refusal;
    }
    std::optional<std::string> query() { return refusal("sql_query", {{"sql", "SELECT name FROM people"}}); }
    std::int64_t audit_entries() { return store_reader(store)->count("SELECT count(*) FROM _tavro_audit"); }
    Json last_seen() { return list_people(store)["people"][0]["last_seen"]; }
};

TEST_F(ReadsUnderPolicy, AreRecordedByTheHolderOfTheWriterEvenWhenItsOwnWorkFails) {
    error_of([&] {
        with_writer(store, "boss", [&](db::Connection&) {
            EXPECT_EQ(query(), std::nullopt);
            EXPECT_EQ(refusal("question_run", {{"name", "q"}}), std::nullopt);
            EXPECT_EQ(audit_entries(), 0);
            EXPECT_TRUE(last_seen().is_null());
            throw Error("undone");
        });
    });
    EXPECT_EQ(audit_entries(), 3) << "the question has an entry of its own beside that of the policy";
    EXPECT_TRUE(last_seen().is_string());
}

TEST_F(ReadsUnderPolicy, AreAllRecordedWhenManyRunBesideWrites) {
    constexpr int kThreads = 6, kReads = 100;
    {
        std::vector<std::jthread> threads;
        for (int t = 0; t < kThreads; ++t)
            threads.emplace_back([&] {
                for (int i = 0; i < kReads; ++i) EXPECT_EQ(query(), std::nullopt);
            });
        for (int i = 0; i < kReads; ++i)
            with_writer(store, "boss", [](db::Connection& db) { db.run("UPDATE people SET salary=salary+1"); });
    }
    EXPECT_EQ(audit_entries(), kThreads * kReads);
}

TEST_F(ReadsUnderPolicy, NobodyTakesTheWriterBeforeTheyAreKnown) {
    with_writer(store, "boss", [&](db::Connection&) {
        EXPECT_EQ(ask("new@example.com", "sql_query", {{"sql", "SELECT 1"}}).refusal, std::nullopt);
        EXPECT_THAT(error_of([&] {
                        connector_oauth_callback(state.providers, store, {"default.00", "code"}, {});
                    }),
                    HasSubstr("unknown or expired"));
    });
    EXPECT_EQ(rows("SELECT rights, last_seen IS NULL FROM _tavro_people WHERE email='new@example.com'"),
              R"(["read"],0)");
}

TEST_F(ReadsUnderPolicy, WorkOnAFullDisk) {
    const Log log;
    {
        const test::FullDisk full;
        EXPECT_EQ(query(), std::nullopt);
    }
    EXPECT_THAT(log.text(), HasSubstr("could not write the audit entry for sql_query by ana@example.com"));
    EXPECT_EQ(query(), std::nullopt);
    EXPECT_EQ(audit_entries(), 1);
}

TEST(SideWrites, WaitInABoundedList) {
    test::Space space;
    const Log log;
    int written = 0, newest = 0;
    with_writer(space.store, "boss", [&](db::Connection&) {
        for (int i = 1; i <= 100'005; ++i) {
            space.store.write_aside({"the time", [&, i](db::Connection&) { newest += i; }, true});
            space.store.write_aside({"an entry", [&](db::Connection&) { ++written; }});
        }
    });
    EXPECT_EQ(newest, 100'005);
    EXPECT_EQ(written, 99'999);
    EXPECT_THAT(log.text(), HasSubstr("6 reads were not recorded"));
}

TEST(DroppedErrors, AreLogged) {
    test::Server server;
    auto& registry = server.state.registry;
    const auto folder = registry.default_store().data_dir() / "ws" / "lost";
    std::filesystem::create_directories(folder);
    std::ofstream(folder / "warehouse.db") << std::string(8192, 'x');
    with_writer(registry.default_store(), "system", [](db::Connection& db) {
        db.batch("INSERT INTO _tavro_workspaces(name) VALUES('lost'); DROP TABLE _tavro_connector_runs");
    });
    person_set(registry.default_store(), "ana@example.com", Texts{"read"}, {});
    const Log log;
    EXPECT_EQ(registry.list().size(), 1U);
    EXPECT_THAT(log.text(), HasSubstr("workspace 'lost' is neither served nor backed up: the space does not open"));
    EXPECT_EQ(server.ask("ana@example.com", "workspace_health", nullptr).refusal, std::nullopt);
    EXPECT_THAT(log.text(), HasSubstr("no such table: _tavro_connector_runs"));
}

}  // namespace
}  // namespace tavro
