#include <gmock/gmock.h>

#include "support/run_space.h"
#include "transforms/packs.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::Not;
using Texts = std::vector<std::string>;

// Runs on lists of a service that belong to an address and an account. They ask only for what changed since the last
// run.
struct Progress : RunSpace {
    static constexpr const char* kIncremental = R"({"mapping":{"at":"at"},"updated_at":"at",
                                                    "incremental":{"cursor_field":"at"}})";
    static constexpr const char* kWithState = R"js(
        const since = ctx.state.get() || '';
        const {json} = ctx.http.get('/items', {page: 1, since});
        ctx.emit(json);
        ctx.state.set(json.length ? json.at(-1).at : since))js";

    // By the path and the token of the request.
    std::map<std::pair<std::string, std::string>, std::vector<Json>> lists;

    void SetUp() override {
        provider.otherwise([this](const KeptRequest& request) {
            auto page = Json::array();
            if (request.parameter("page") == "1")
                for (const auto& record : lists[{request.path, request.header("authorization")}])
                    if (record.at("at").get<std::string>() > request.parameter("since")) page.push_back(record);
            return Reply::json(page);
        });
    }

    std::vector<Json>& records(const std::string& path = "/items", const std::string& token = kToken) {
        return lists[{path, "Bearer " + token}];
    }

    // Records from `first` on, changed in this month.
    static std::vector<Json> some(int first, int count, const std::string& name, const std::string& month) {
        std::vector<Json> made;
        for (int id = first; id < first + count; ++id)
            made.push_back({{"id", id}, {"name", name}, {"size", id}, {"at", month + fmt::format("-01T10:{:02}:00Z", id)}});
        return made;
    }

    void sign_in_with(const std::string& token, const std::string& connection = "default") {
        with_writer(store, "admin", [&](db::Connection& db) {
            connection_secrets_merge(db, "crm", connection, {{"token", token}});
        });
    }

    void use(const std::string& body, const char* stream_changes = kIncremental, const char* spec_changes = "{}") {
        define("if (ctx.dryRun) return; " + body, stream_changes, spec_changes);
        ASSERT_EQ(member(dry_run(), "status"), "ok");
    }

    std::string read() { return members(run({{"advance", true}}), {"status"}); }
    std::string live(const std::string& columns = "name, count(*)") {
        return rows("SELECT " + columns + " FROM items_active GROUP BY 1 ORDER BY 1");
    }
};

TEST_F(Progress, AChangedDefinitionReachesEveryRow) {
    records() = some(0, 40, "Ada Byron", "2024-01");
    for (auto& record : records()) record["city"] = "Rome";
    connect();
    use(kPages);
    EXPECT_EQ(read(), R"(["ok"])");
    pack_set(Caller::administrator(store), "anonymization", true, Texts{"fetch"});
    use(kPages, R"({"mapping":{"at":"at","city":"city"},"updated_at":"at","incremental":{"cursor_field":"at"},
                    "transform":{"name":"anonymization.pseudonym"}})");
    EXPECT_EQ(read(), R"(["ok"])");
    EXPECT_EQ(live("name='Ada Byron', city, count(*)"), "0,Rome,40");
    provider.forget_requests();
    EXPECT_EQ(read(), R"(["ok"])");
    EXPECT_NE(provider.requests()[0].parameter("since"), "") << "what has been read counts again";
}

TEST_F(Progress, AnotherSourceReplacesTheRowsOfTheLastOne) {
    const std::pair<const char*, const char*> streams[] = {{kPages, kIncremental},
                                                           {kWithState, R"({"mapping":{"at":"at"},"updated_at":"at"})"}};
    for (const auto& [code, stream] : streams) {
        call("connector_detach", {{"connector", "crm"}, {"mode", "purge"}, {"confirm", true}});
        // Both have the records 0 to 4, and the sandbox has changed them later.
        records("/sandbox/items") = some(0, 50, "sandbox", "2025-06");
        records("/live/items") = some(0, 5, "live", "2024-01");
        connect();
        use(code, stream, fmt::format(R"({{"base_url":"{}"}})", provider.url("/sandbox")).c_str());
        EXPECT_EQ(read(), R"(["ok"])");
        EXPECT_EQ(live(), "sandbox,50");
        use(code, stream, fmt::format(R"({{"base_url":"{}"}})", provider.url("/live")).c_str());
        EXPECT_EQ(read(), R"(["ok"])");
        EXPECT_EQ(live(), "live,5");
    }
}

TEST_F(Progress, AnotherAccountIsReadFromItsStart) {
    records() = some(0, 50, "first", "2025-06");
    records("/items", "other token") = some(0, 5, "second", "2024-01");
    connect();
    connect("eu");
    use(kPages);
    for (const char* connection : {"default", "eu"}) run({{"advance", true}, {"connection", connection}});
    sign_in_with("other token", "default");
    for (const char* connection : {"default", "eu"}) run({{"advance", true}, {"connection", connection}});
    EXPECT_EQ(live("_connection, name, count(*)"), "default,second,5 eu,first,50");
}

TEST_F(Progress, ARenamedFieldKeepsItsValues) {
    auto& all = records() = some(0, 40, "a", "2024-01");
    connect();
    use(kPages, "{}");
    EXPECT_EQ(read(), R"(["ok"])");
    for (auto& record : all) {
        record["total"] = record["size"];
        record.erase("size");
    }
    const Json answer = run();
    EXPECT_EQ(answer["status"], "partial");
    EXPECT_EQ(rows("SELECT count(size) FROM items_active"), "40");
    EXPECT_THAT(call("workspace_health")["problems"].dump(), HasSubstr("size"));
}

}  // namespace
}  // namespace tavro::test
