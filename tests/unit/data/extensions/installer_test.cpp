#include "extensions/installer.h"

#include <gmock/gmock.h>

#include <future>

#include "base/files.h"
#include "base/text.h"
#include "extensions/download.h"
#include "meaning/model.h"
#include "meaning/tools.h"
#include "support/eventually.h"
#include "support/full_disk.h"
#include "support/model_files.h"
#include "support/server_state.h"

namespace tavro::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
namespace fs = std::filesystem;

// An extension "words" with one file, which the peer has at "/file".
struct Extensions : testing::Test {
    const std::string content = "every byte counts";
    Peer peer;
    std::optional<Server> server;

    Extensions() { offer(); }
    Installer& installer() { return server->state.installer; }
    Store& store() { return server->state.registry.default_store(); }

    // Starts a server whose catalogue has these entries.
    void start_server(const Json& registry) {
        auto settings = peer_settings();
        settings.extension_registry = json_text(registry);
        server.emplace(std::move(settings));
    }
    void offer(const Json& changes = Json::object()) {
        Json file = {{"name", "words.txt"},
                     {"url", peer.url("/file")},
                     {"sha256", upper(hex(sha256(content)))},
                     {"bytes", content.size()}};
        file.update(changes);
        start_server(Json::array({{{"id", "words"}, {"files", Json::array({file})}}}));
    }

    Json status() { return installer().status(store())["extensions"].back(); }
    // The state in which the download ends, or its error.
    std::string outcome() {
        EXPECT_TRUE(eventually([&] { return status()["state"] != "downloading"; }));
        const auto last = status();
        return last["error"].is_null() ? last["state"] : last["error"];
    }
    void start(const char* id = "words") {
        // A job that has saved its outcome holds its id for a moment longer.
        const auto refusal = [&] { return error_of([&] { installer().install(store(), id); }); };
        EXPECT_TRUE(eventually([&] { return refusal().empty(); })) << refusal();
    }
    std::vector<std::string> files() {
        std::vector<std::string> names;
        for (const auto& entry : fs::recursive_directory_iterator(extensions_folder(store())))
            names.push_back(entry.path().lexically_relative(extensions_folder(store())));
        return names;
    }
};

Reply redirect(const std::string& location, int status = 302) {
    return Reply::text("moved", status).header("location", location);
}

TEST_F(Extensions, OfferTheRealModelBesideTestEntries) {
    EXPECT_EQ(installer().status(store())["extensions"].size(), 2U);
    start_server(nullptr);
    EXPECT_EQ(json_text(installer().status(store())),
              R"({"extensions":[{"id":"semantic_search","name":"Search by meaning","purpose":"Find what was said by )"
              R"(meaning, in English or French, without sending any text off this machine.","bytes_total":479723763,)"
              R"("state":"not_installed","progress":null,"error":null,"available":true}]})");
    EXPECT_EQ(error_of([&] { installer().install(store(), "words"); }), "unknown extension");
    EXPECT_EQ(error_of([&] { installer().remove(store(), "../words", store()); }), "unknown extension");
}

TEST_F(Extensions, FollowThreeRedirectsByteForByte) {
    const std::string query = "%2Fa%2fb=&etag=%22x%22&Signature=a~b_c-d+e__&name=%2A%3DUTF-8%27%27";
    peer.on("/file", redirect("/api/cache/a%2Fb?" + query, 307));
    peer.on("/api/cache/a%2Fb", redirect("next"));
    peer.on("/api/cache/next", redirect(peer.url("/last?" + query)));
    peer.on("/last", Reply::stream({content.substr(0, 5), content.substr(5)}));
    start();
    EXPECT_EQ(outcome(), "installed");
    EXPECT_EQ(peer.requests("/api/cache/a%2Fb").at(0).query, query);
    EXPECT_EQ(peer.requests("/last").at(0).query, query);
    EXPECT_THAT(files(), ElementsAre("words", "words/words.txt"));
    EXPECT_EQ(read_file(extensions_folder(store()) / "words/words.txt"), content);

    start();
    EXPECT_EQ(status()["state"], "installed");
    EXPECT_EQ(peer.requests().size(), 4U);
}

TEST_F(Extensions, AreRedirectedToTheirOwnHostsOnly) {
    for (const auto& [url, allowed] : {std::pair{"https://cdn.EU.hub.example/x", true},
                                       {"https://origin.example/x", true},
                                       {"https://hub.example/x", false},
                                       {"https://evilhub.example/x", false},
                                       {"https://cdn.hub.example.evil.test/x", false},
                                       {"https://cdn.origin.example/x", false},
                                       {"http://cdn.hub.example/x", false}})
        EXPECT_EQ(redirect_allowed(net::Url::parse(url).value(), {".hub.example", "origin.example"},
                                   net::LocalAddresses::refused),
                  allowed)
            << url;
}

TEST_F(Extensions, KeepNothingOfAFailedDownload) {
    const std::string elsewhere = "The download was sent to another server: refused. Nothing was kept.";
    const auto again = redirect("/file");
    for (const auto& [replies, sentence] : std::vector<std::pair<std::vector<Reply>, std::string>>{
             {{Reply::drop()}, "The download server could not be reached."},
             {{Reply::text(content, 404)}, "The download server answered 404. Nothing was kept."},
             {{again, again, again, again}, elsewhere},
             {{redirect(replace_all(peer.url("/file"), "127.0.0.1", "localhost"))}, elsewhere},
             {{redirect("ftp://127.0.0.1/file")}, elsewhere},
             {{Reply::stream({"every"}).then_drop()}, "The download was cut. Nothing was kept."},
             {{Reply::endless(content)}, "A file is larger than announced: refused. Nothing was kept."},
             {{Reply::text(content.substr(1))}, "The download is incomplete. Nothing was kept."},
             {{Reply::text(upper(content))},
              "A file does not match its expected fingerprint: refused. Nothing was kept."},
         }) {
        peer.queue("/file", replies);
        start();
        EXPECT_EQ(outcome(), sentence);
        EXPECT_EQ(status()["state"], "failed");
        EXPECT_THAT(files(), IsEmpty());
    }
}

TEST_F(Extensions, SayWhenTheDiskIsFull) {
    peer.otherwise(Reply::endless(std::string(10'000, 'x')));
    offer({{"bytes", 1'000'000}});
    const FullDisk full;
    const Downloader downloader{.http = server->state.http, .on_progress = [](std::int64_t) {}};
    const auto words = extension_catalogue(server->state.settings.extension_registry).back();
    EXPECT_EQ(error_of([&] { install_extension_files(extensions_folder(store()), words, downloader); }),
              "A file cannot be written.");
    EXPECT_THAT(files(), IsEmpty());
}

TEST_F(Extensions, RefuseAnUnsoundEntryBeforeAnyRequest) {
    for (const Json& change : std::vector<Json>{{{"unverified", true}},
                                                {{"name", "../words.txt"}},
                                                {{"name", ".hidden"}},
                                                {{"url", "file:///etc/passwd"}},
                                                {{"sha256", "abc"}},
                                                {{"bytes", 0}}}) {
        offer(change);
        EXPECT_EQ(error_of([&] { installer().install(store(), "words"); }),
                  "this extension is not available in this build yet")
            << change;
        EXPECT_EQ(status()["available"], !change.contains("unverified"));
        EXPECT_EQ(status()["state"], "not_installed");
    }
    EXPECT_EQ(peer.connections(), 0U);
}

TEST_F(Extensions, DownloadOnceAndEndWhileThePeerIsSilent) {
    peer.otherwise(Reply::stream({"every"}).then_silence());
    std::vector<std::future<std::string>> installs;
    for (int i = 0; i < 4; ++i)
        installs.push_back(
            std::async(std::launch::async, [&] { return error_of([&] { installer().install(store(), "words"); }); }));
    std::multiset<std::string> refusals;
    for (auto& install : installs) refusals.insert(install.get());
    EXPECT_EQ(refusals.count("this extension is already downloading"), 3U);

    const auto five_bytes_came = [&] { return status()["progress"] == Json({{"done", 5}, {"total", 17}}); };
    ASSERT_TRUE(eventually(five_bytes_came));
    installer().cancel("words");
    EXPECT_EQ(outcome(), "not_installed");
    EXPECT_THAT(files(), IsEmpty());

    start();
    ASSERT_TRUE(eventually(five_bytes_came));
    installer().remove(store(), "words", store());
    EXPECT_EQ(status()["state"], "not_installed");
    EXPECT_THAT(files(), IsEmpty());
}

TEST_F(Extensions, AreInstalledAgainWhenTheirFilesAreGone) {
    peer.otherwise(Reply::text(content));
    start();
    EXPECT_EQ(outcome(), "installed");
    fs::remove_all(extensions_folder(store()) / "words");
    EXPECT_EQ(outcome(), "Its files are missing. Install again.");
    start();
    EXPECT_EQ(outcome(), "installed");
    EXPECT_EQ(peer.requests("/file").size(), 2U);
}

TEST_F(Extensions, ReportAStateThatCannotBeSaved) {
    peer.otherwise(Reply::text(content));
    const auto refuse_state = [&](const std::string& state) {
        with_writer(store(), "system", [&](db::Connection& db) {
            db.batch(
                "DROP TRIGGER IF EXISTS jam; CREATE TRIGGER jam BEFORE INSERT ON _tavro_extensions WHEN NEW.state='" +
                state + "' BEGIN SELECT RAISE(FAIL,'jammed'); END");
        });
    };
    refuse_state("downloading");
    EXPECT_EQ(error_of([&] { installer().install(store(), "words"); }), "database: jammed");
    refuse_state("installed");
    start();
    EXPECT_EQ(outcome(), "database: jammed");
    EXPECT_THAT(files(), IsEmpty());
}

TEST_F(Extensions, TakeModelAndIndexAlongAndRebuildTheIndexAtTheNextInstall) {
    serve_model(peer);
    start_server(model_registry(peer));
    with_writer(store(), "system", [](db::Connection& db) {
        db.batch(
            "CREATE TABLE notes(id TEXT PRIMARY KEY, body TEXT); INSERT INTO notes VALUES('a','the price');"
            "INSERT INTO _tavro_tables(name,kind) VALUES('notes','table')");
    });
    const auto passages = [&] { return store_reader(store())->count("SELECT count(*) FROM _tavro_passages"); };
    auto& indexers = server->state.indexers;
    start("semantic_search");
    ASSERT_EQ(outcome(), "installed");
    extension_meaning_define(indexers, {store(), full_person()}, {"notes", "body"});
    indexers.nudge(store());
    ASSERT_TRUE(eventually([&] { return passages() == 1; }));

    const std::weak_ptr model = indexers.model(store());
    installer().remove(store(), "semantic_search", store());
    EXPECT_TRUE(model.expired());
    EXPECT_EQ(passages(), 0);
    EXPECT_THAT(files(), IsEmpty());

    start("semantic_search");
    ASSERT_TRUE(eventually([&] { return passages() == 1; }));
    EXPECT_THAT(json_text(extension_meaning_passage_search(indexers, {store(), full_person()}, {"notes", "price"})),
                HasSubstr("the price"));
}

}  // namespace
}  // namespace tavro::test
