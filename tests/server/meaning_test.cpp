#include <gmock/gmock.h>
#include <signal.h>

#include "support/agent.h"
#include "support/eventually.h"
#include "support/model_files.h"

namespace tavro::test {
namespace {

// A local server whose extension "Search by meaning" is the small model on the peer.
struct SearchByMeaning : testing::Test {
    Peer hub;
    TempFolder data;
    std::optional<ServerProcess> server;

    SearchByMeaning() {
        serve_model(hub);
        start();
    }
    void start() {
        server.emplace(Environment{{"CORE_LOCAL", "1"},
                                   {"CORE_DEFAULT_RIGHTS", "read,write,schema,destructive"},
                                   {"TAVRO_DATA_DIR", data.path()},
                                   {"TAVRO_ALLOW_LOCAL", "1"},
                                   {"TAVRO_EXT_TEST_REGISTRY", json_text(model_registry(hub))}});
        ASSERT_TRUE(server->healthy()) << server->output();
    }
    int stop(int signal) {
        server->signal(signal);
        return server->wait();
    }

    Json call(const std::string& tool, const char* arguments = "{}") {
        return Agent(*server, "ana@example.com").call(tool, parse_json(arguments).value());
    }
    net::Response act(const std::string& action) {
        return server->send("POST", "/local/extensions/semantic_search/" + action, kServiceToken);
    }
    Json extension() {
        return parse_json(server->send("GET", "/local/extensions", kServiceToken).body).value()["extensions"][0];
    }
    void install_and_define() {
        ASSERT_EQ(act("install").status, 200);
        ASSERT_TRUE(eventually([&] { return extension()["state"] == "installed"; })) << extension();
        call("table_define", R"({"name":"notes","primary_key":["id"],"columns":[{"name":"id"},{"name":"body"}]})");
        ASSERT_TRUE(call("extension_meaning_define", R"({"table":"notes","text_column":"body"})").is_object());
    }
    bool has_indexed(int passages) {
        return eventually([&] {
            const auto status = call("extension_meaning_status");
            return status["passages"] == passages && status["pending"] == 0;
        });
    }
    Json best_row_for_price() {
        const auto answer =
            call("extension_meaning_passage_search", R"({"table":"notes","text":"a lower price","k":8})");
        EXPECT_EQ(answer["k"], 8);
        return answer["passages"].at(0)["row_key"];
    }
};

TEST_F(SearchByMeaning, IsInstalledFollowsEveryWriteAndIsRemoved) {
    EXPECT_EQ(server->send("POST", "/local/extensions/semantic_search/install", "").status, 401);
    EXPECT_EQ(act("Install").body, R"({"error":"action: install | cancel | remove"})");
    EXPECT_EQ(call("extension_meaning_status")["installed"], false);
    EXPECT_EQ(hub.connections(), 0U);
    install_and_define();

    call("table_upsert", R"({"table":"notes","key_columns":["id"],
         "rows":[{"id":"a","body":"the invoice is late"},{"id":"b","body":"a lower price"}]})");
    ASSERT_TRUE(has_indexed(2));
    EXPECT_EQ(best_row_for_price(), "b");

    call("sql_execute", R"({"sql":"DELETE FROM notes WHERE id='b'"})");
    ASSERT_TRUE(has_indexed(1));
    EXPECT_EQ(best_row_for_price(), "a");

    // No tool call announces this row.
    Store store(data.path(), "default", kMasterKey);
    with_writer(store, "system", [](db::Connection& db) { db.run("UPDATE notes SET id='c', body='a lower price'"); });
    ASSERT_TRUE(has_indexed(1));
    EXPECT_EQ(best_row_for_price(), "c");

    EXPECT_EQ(parse_json(act("remove").body).value()["extensions"][0]["state"], "not_installed");
    EXPECT_TRUE(std::filesystem::is_empty(data.path() / "extensions"));
    EXPECT_EQ(stop(SIGTERM), 0);
}

TEST_F(SearchByMeaning, IsInstalledOnceForAllWorkspaces) {
    for (const char* slug : {"north", "south"})
        server->send("POST", "/local/spaces", kServiceToken, json_text({{"slug", slug}}));
    const auto has_passages = [&](const char* slug) {
        return eventually([&] {
            const Json status = Agent(*server, "", slug).call("extension_meaning_status", Json::object());
            return status["installed"] == true && status["passages"] == 1;
        });
    };
    ASSERT_EQ(act("install?workspace=north").status, 200);
    ASSERT_TRUE(eventually([&] { return extension()["state"] == "installed"; })) << extension();
    for (const char* slug : {"north", "south"}) {
        Agent agent(*server, "", slug);
        agent.call("table_define", parse_json(R"({"name":"notes","primary_key":["id"],
                                                  "columns":[{"name":"id"},{"name":"body"}]})")
                                       .value());
        agent.call("table_upsert", parse_json(R"({"table":"notes","key_columns":["id"],
                                                  "rows":[{"id":"a","body":"a lower price"}]})")
                                       .value());
        agent.call("extension_meaning_define", {{"table", "notes"}, {"text_column", "body"}});
        EXPECT_TRUE(has_passages(slug)) << slug;
    }

    // Each finds its index again, whichever workspace the person had open.
    EXPECT_EQ(act("remove?workspace=south").status, 200);
    EXPECT_EQ(act("install?workspace=north").status, 200);
    EXPECT_TRUE(has_passages("north"));
    EXPECT_TRUE(has_passages("south"));
}

TEST_F(SearchByMeaning, LosesNoRowToAStopOrACrash) {
    install_and_define();
    call("sql_execute", R"({"sql":"INSERT INTO notes(id,body) WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 )"
                        R"(FROM n WHERE i<1000) SELECT i, 'note '||i FROM n"})");
    for (const int signal : {SIGTERM, SIGKILL}) {
        const int before = call("extension_meaning_status")["passages"];
        ASSERT_TRUE(
            eventually([&] { return before == 1000 || call("extension_meaning_status")["passages"] > before; }));
        EXPECT_EQ(stop(signal) == 0, signal == SIGTERM);
        start();
    }
    EXPECT_TRUE(has_indexed(1000));
}

TEST_F(SearchByMeaning, TakesInWhatTheCapLeftOutOnceThereIsRoomAlsoAfterACrash) {
    install_and_define();
    const auto change = [&](const char* statement) {
        Store store(data.path(), "default", kMasterKey);
        with_writer(store, "system", [&](db::Connection& db) { db.run(statement); });
    };
    change(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<199999) "
        "INSERT INTO _tavro_passages(tbl,row_key,col,seq) SELECT 'other','','',0 FROM n");
    call("table_upsert", R"({"table":"notes","key_columns":["id"],"rows":[{"id":"a","body":"Ann: yes\nBob: no"}]})");
    const auto left_out = [&] {
        const auto status = call("extension_meaning_status");
        return status["pending"] == 0 && status["passages"] == 0 && status["capped"] == true;
    };
    EXPECT_TRUE(eventually(left_out)) << "one passage has room, and the row needs two";
    stop(SIGKILL);
    start();
    EXPECT_TRUE(left_out());
    change("DELETE FROM _tavro_passages WHERE tbl='other'");
    EXPECT_TRUE(has_indexed(2));
    EXPECT_EQ(call("extension_meaning_status")["capped"], false);
}

TEST_F(SearchByMeaning, TellsOfAnInterruptedDownloadAtTheNextStart) {
    hub.on("/model.safetensors", Reply::stream({"start"}).then_silence());
    for (const int signal : {SIGTERM, SIGKILL}) {
        hub.forget_requests();
        EXPECT_EQ(parse_json(act("install").body).value()["extensions"][0]["state"], "downloading");
        hub.wait_for_requests(1, "/model.safetensors");
        EXPECT_EQ(act("install").body, R"({"error":"this extension is already downloading"})");
        EXPECT_EQ(stop(signal) == 0, signal == SIGTERM);
        start();
        EXPECT_EQ(extension()["state"], "failed");
        EXPECT_EQ(extension()["error"], "The download was interrupted. Install again.");
        EXPECT_TRUE(std::filesystem::is_empty(data.path() / "extensions"));
    }
}

}  // namespace
}  // namespace tavro::test
