/*
 * Sends raw HTTP bytes through a real listener to a small table of routes and judges the answers.
 * The fixture joins server state, router and listener, and the listener asks the router for a plan
 * from the head of a request. Some tests go beside the socket: they build further routers to see
 * which rows are refused, post tasks to the pool under the shares of a plan, or start a second
 * frame on the same folder. Each test gets a fixture of its own, so tokens, audit rows and body
 * files do not carry over.
 */
#include <gmock/gmock.h>

#include "net/client.h"
#include "server/router.h"
#include "support/conversation.h"
#include "support/eventually.h"
#include "support/open_files.h"
#include "support/raw_socket.h"
#include "support/server_state.h"

namespace tavro::test {
namespace {

using testing::EndsWith;
using testing::StartsWith;

// Routes of the kinds that the frame treats apart, behind a real listener.
class FrameTest : public testing::Test {
  protected:
    // The tests send the words "service" and "admin" as bearer tokens. The digests are set after
    // all members are built but before a test body sends its first request.
    FrameTest() {
        server_.state.service_digest = sha256("service");
        server_.state.admin_digest = sha256("admin");
    }

    static std::vector<Route> routes() {
        const auto needs_key = [](ServerCall& call) {
            if (call.header("x-key").empty()) throw Error("no key");
            return std::string();
        };
        const auto take_file = [](AdministratorCall& call) -> Answer {
            return Json{call.store.workspace(), read_file(call.file->path())};
        };
        const auto greet = [](ServerCall& call) -> Answer {
            return net::accept_websocket(call.request, {.on_open = [](const auto& socket) { socket->send("hello"); }});
        };
        const PlainHandler tell = [](RouteCall&) -> Answer { return Json("told"); };
        const auto repeat = [](ServerCall& call) -> Answer { return Json(call.text); };
        // The last row names its fields and leaves out the guard, which is what keeps it closed
        // although it has a working handler.
        return {{"PUT",
                 "/file",
                 audited_admin(Passes::administrator, "take"),
                 take_file,
                 {.body = Body::file, .check_head = needs_key}},
                {"GET", "/socket", kService, greet, {.body = Body::websocket}},
                {"PUT", "/text", kService, repeat},
                {.methods = "GET", .path = "/new", .handle = tell}};
    }

    std::string answer_to(const std::string& bytes) {
        RawSocket raw(listener_.port());
        raw.send(bytes);
        raw.finish();
        return raw.receive_all();
    }

    // The order of these members matters: the router takes server_, and the listener's callback
    // reaches router_ through this. Destruction runs backwards, so the listener goes first, while
    // the router it calls still exists.
    Server server_;
    Router router_{server_, routes()};
    net::Server listener_{{}, server_.state.pool, [this](const net::Request& head) { return router_.plan(head); }};
};

TEST_F(FrameTest, AFileIsReceivedOnlyAfterGuardWorkspaceAndCheckWhichRunOnce) {
    const std::string head = "PUT /file HTTP/1.1\r\nContent-Length: 3\r\n";
    const auto admin = head + "Authorization: Bearer admin\r\n";
    EXPECT_THAT(answer_to(admin + "X-Key: k\r\n\r\nabc"), EndsWith(R"(["default","abc"])"));
    // The guard's label "take" appears in the audit as "console_take". One row after one complete
    // request shows that the guard is not run again once the body has arrived.
    EXPECT_EQ(store_reader(server_.state.registry.default_store())
                  ->count("SELECT count(*) FROM _tavro_audit WHERE tool='console_take'"),
              1);

    // None of these sends its body.
    EXPECT_THAT(answer_to(head + "\r\n"), StartsWith("HTTP/1.1 401"));
    // X-Key is missing here too, yet the refusal is about the workspace, so that is settled before
    // check_head runs. The next request names no workspace and gets as far as the missing key.
    EXPECT_THAT(answer_to(admin + "X-Tavro-Workspace: none\r\n\r\n"), EndsWith(R"(not provisioned on this server"})"));
    EXPECT_THAT(answer_to(admin + "\r\n"), EndsWith(R"({"error":"no key"})"));
}

TEST_F(FrameTest, ALargeBodyWaitsOnTheDisk) {
    std::string text;
    // Changing digits would show a lost or swapped piece, and they need no escaping in the JSON
    // answer. The loop ends at 2,000,002 bytes, after the number 251,851.
    for (int i = 0; text.size() < 2'000'000; ++i) text += std::to_string(i);
    // Goes by the links of open files: read_symlink gives the name a link points to, while
    // file_size follows it to the file itself.
    const auto size_on_disk = [&] {
        std::uintmax_t size = 0;
        for (const auto& file : open_files_in(server_.folder.path()))
            if (read_symlink(file).string().find("request-body") != std::string::npos) size += file_size(file);
        return size;
    };
    RawSocket sender(listener_.port());
    sender.send("PUT /text HTTP/1.1\r\nAuthorization: Bearer service\r\nContent-Length: " +
                std::to_string(text.size()) + "\r\n\r\n" + text.substr(1));
    // All but the last byte of the body has been sent, so the request cannot be complete yet. More
    // than 1,600,002 bytes must be on disk; the margin of 400,000 leaves room for what is still
    // under way.
    EXPECT_TRUE(eventually([&] { return size_on_disk() > text.size() - 400'000; }));
    sender.send("!");
    sender.finish();
    EXPECT_TRUE(sender.receive_all().ends_with('"' + text.substr(1) + "!\""));
    EXPECT_TRUE(eventually([&] { return size_on_disk() == 0; }));
}

// Both tokens are good for other rows, so the 404 comes from the row and not from the caller.
TEST_F(FrameTest, ARouteIsClosedUntilItsRowNamesWhoMayCallIt) {
    for (const std::string token : {"service", "admin"})
        EXPECT_THAT(answer_to("GET /new HTTP/1.1\r\nAuthorization: Bearer " + token + "\r\n\r\n"),
                    StartsWith("HTTP/1.1 404"));
}

TEST_F(FrameTest, NoHandlerReachesPastTheCallersWhomItsGuardLetsPass) {
    // The parameter type of each lambda picks the alternative that RouteHandler holds, and the
    // router compares that reach with the guard when it is built, before any request.
    const RouteHandler in_workspace = [](WorkspaceCall&) -> Answer { return Json(); },
                       on_workspace = [](AdministratorCall&) -> Answer { return Json(); },
                       on_server = [](ServerCall&) -> Answer { return Json(); };
    const struct {
        Guard guard;
        const RouteHandler& handler;
        bool fits;
    } cases[] = {
        {admin(Passes::readers, "a"), in_workspace, true},
        {admin(Passes::managers, "a"), on_workspace, false},
        {admin(Passes::managers, "a"), on_server, false},
        {admin(Passes::administrator, "a"), on_workspace, true},
        {admin(Passes::administrator, "a"), on_server, true},
        {kLocal, in_workspace, true},
        {kLocal, on_workspace, true},
        {kService, in_workspace, false},
        {kOpen, in_workspace, false},
        {kOpen, on_workspace, false},
        {kOpen, on_server, true},
    };
    for (const auto& [guard, handler, fits] : cases) {
        const auto refusal = error_of([&] { Router(server_, {{"GET", "/new", guard, handler}}); });
        EXPECT_EQ(refusal, fits ? "" : "GET /new: the handler reaches more than the guard judges")
            << static_cast<int>(guard.kind) << handler.index();
    }
}

TEST_F(FrameTest, NoPageWaitsForTheAgentsOfItsPerson) {
    CancelFlag release;
    std::atomic<bool> opened = false;
    const auto shares = [&](const std::string& method, const std::string& path) {
        return router_.plan({.method = method, .path = path}).shares;
    };
    // Each task would sleep for an hour. If the plan for /file shared its limit with that for
    // /socket, the task posted after the loop could be left waiting behind them.
    for (int i = 0; i < 100; ++i)
        server_.state.pool.post([&] { static_cast<void>(sleep_for(release.token(), std::chrono::hours(1))); },
                                shares("GET", "/socket"));
    server_.state.pool.post([&] { opened = true; }, shares("PUT", "/file"));
    EXPECT_TRUE(eventually([&] { return opened.load(); }));
    // The tasks refer to locals of this test and must end before it returns. Raising the flag
    // first cuts the sleeps short, so that stopping the pool need not wait for them.
    release.raise();
    server_.state.pool.stop();
}

TEST_F(FrameTest, AStartRemovesTheBodyFilesOfAKilledServer) {
    const TemporaryFile leftover(server_.folder.path() / "request-body"), other(server_.folder.path() / "other");
    // Building the frame is enough to clear the folder. The second file shows that it goes by the
    // name and spares the rest.
    const Frame next_start(server_);
    EXPECT_FALSE(exists(leftover.path()));
    EXPECT_TRUE(exists(other.path()));
}

TEST_F(FrameTest, AWebSocketRouteAsksForTheUpgradeBeforeTheToken) {
    // Neither this request nor the next carries a token. Only the one that asks for the upgrade
    // gets as far as the 401.
    EXPECT_THAT(answer_to("GET /socket HTTP/1.1\r\n\r\n"), StartsWith("HTTP/1.1 400"));
    EXPECT_THAT(answer_to(handshake_request("/socket")), StartsWith("HTTP/1.1 401"));
    SocketCaller caller;
    const auto url = "ws://127.0.0.1:" + std::to_string(listener_.port()) + "/socket";
    EXPECT_EQ(caller.call(url, {{"Authorization", "Bearer service"}})->receive(), "hello");
}

}  // namespace
}  // namespace tavro::test
