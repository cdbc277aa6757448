/*
 * Runs a real server process and uploads to it over HTTP, through links that the test creates
 * directly in the store behind it. The first test follows one link through its life: pages that
 * leave it usable, refusals for size, one successful upload, then closed. The second sends four
 * large files at once and checks that they are stored whole.
 */
#include <gmock/gmock.h>

#include <future>

#include "base/crypto.h"
#include "imports/files.h"
#include "support/server.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;

TEST(Uploads, APersonSendsOneFileThroughALink) {
    // The path of a link names its workspace, so the space in this name has to survive the way
    // into the URL and back.
    const std::string workspace = "my shop.eu";
    ServerProcess server({{"CORE_WORKSPACE", workspace}});
    ASSERT_TRUE(server.healthy()) << server.output();
    Store store(server.folder(), workspace, kMasterKey);
    person_grant(store, full_person().email, std::vector<std::string>{"write"});
    const auto url = file_upload_request({store, full_person()}, "sales", "")["upload_url"].get<std::string>();

    // Opening the page twice shows that a GET does not use up the link.
    for (int i = 0; i < 2; ++i) {
        const auto page = server.send("GET", url, "");
        EXPECT_EQ(page.status, 200);
        EXPECT_EQ(page.headers.find("content-type"), "text/html; charset=utf-8");
        EXPECT_EQ(page.headers.find("cache-control"), "no-store");
        EXPECT_EQ(page.headers.find("referrer-policy"), "no-referrer");
        EXPECT_THAT(page.body, HasSubstr("<title>Tavro — send a file</title>"));
    }

    const auto put = [&](const std::string& path, std::string body) {
        net::HttpClient client;
        return client.send({.method = "PUT", .url = server.url(path), .headers = {}, .body = std::move(body)});
    };
    // Neither refusal consumes the link either: the upload after them goes through the same URL.
    EXPECT_EQ(put(url, std::string(31 * 1024 * 1024, 'x')).status, 413);
    EXPECT_EQ(put(url, std::string(29 * 1024 * 1024, 'x')).body, R"({"error":"the file is 29 MB: 25 MB at most"})");
    // `%C3%A9` is é in UTF-8. The byte 0xFF can't occur in UTF-8, so the content must be kept as
    // bytes.
    const auto stored = put(url + "?name=Ventes%20%C3%A9t%C3%A9.csv", "a,b\n\xFF");
    EXPECT_EQ(stored.status, 200);
    EXPECT_EQ(parse_json(stored.body)->at("name"), "Ventes été.csv");
    EXPECT_EQ(load_stored_file(*store_reader(store), Caller::administrator(store).sight(), "Ventes été.csv").bytes,
              "a,b\n\xFF");

    const auto again = put(url, "a,b\n");
    EXPECT_EQ(again.status, 400);
    EXPECT_EQ(again.body, R"({"error":"this upload link was already used: ask the agent for a new one"})");
    for (const auto& path : {url, std::string("/upload/none/00")}) {
        const auto page = server.send("GET", path, "");
        EXPECT_EQ(page.status, 410);
        EXPECT_EQ(page.headers.find("content-type"), "text/html; charset=utf-8");
        EXPECT_THAT(page.body, HasSubstr("<body class=\"closed\">"));
    }
    EXPECT_EQ(put("/upload/none/00", "x").body, R"({"error":"workspace 'none' is not provisioned on this server"})");
}

TEST(Uploads, LargeOnesArriveAsTheyWereSent) {
    ServerProcess server;
    ASSERT_TRUE(server.healthy()) << server.output();
    Store store(server.folder(), "default", kMasterKey);
    person_grant(store, full_person().email, std::vector<std::string>{"write"});
    std::vector<std::future<void>> people;
    for (int i = 0; i < 4; ++i) {
        const auto url = file_upload_request({store, full_person()}, "sales", "")["upload_url"].get<std::string>();
        people.push_back(std::async(std::launch::async, [&server, url] {
            // Hex doubles the length: 20,000,000 characters, which stays under the limit of 25 MB.
            const auto content = hex(random_bytes(10'000'000));
            net::HttpClient client;
            const auto stored =
                client.send({.method = "PUT", .url = server.url(url), .body = content, .timeout = net::kNoTimeout});
            EXPECT_THAT(stored.body, HasSubstr(hex(sha256(content))));
        }));
    }
    // The destructor of a future from `std::async` waits for its task, so the sum below sees all
    // four uploads: 4 × 20,000,000.
    people.clear();
    EXPECT_EQ(store_reader(store)->count("SELECT sum(length(data)) FROM _tavro_file_blobs"), 80'000'000);
}

}  // namespace
}  // namespace tavro::test
