#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/json.h"
#include "support/conversation.h"

// The companion extension in a person's browser, as a test scripts it:
//
//   Companion browser(server.url(""), "ana@example.com");
//   browser.on_call([](const Json& call) { return fetched(200, "[]"); });
//   browser.tell({{"t", "phase"}, {"session", id}, {"phase", "done"}});
//   EXPECT_EQ(browser.receive()["t"], "ui");
namespace tavro::test {

class Companion {
  public:
    // Gives the members of the reply to a "fetch" or a "run", without `t` and `id`.
    using Script = std::function<Json(const Json& call)>;

    // Is the person's browser when this returns. An empty person is the local owner. Fails with a ClientError.
    explicit Companion(const std::string& server_address, const std::string& person = "", net::Headers headers = {});

    // Returns when the server has handled the message. A shared session is stored a moment later.
    void tell(const Json& message);
    void share(const std::string& site, const Json& cookies, const Json& headers = Json::object());
    // The next message of the server that no script has answered. Fails after kPatience.
    Json receive();

    void on_call(Script script);
    // The calls that a script has answered since this was last asked.
    std::vector<Json> take_calls();

    // For texts that are no JSON, and for the end of the connection.
    Conversation& conversation() { return *conversation_; }

  private:
    bool respond(net::WebSocket& socket, const std::string& text);
    void wait_until_handled();

    std::mutex mutex_;
    Script script_;
    std::vector<Json> calls_;
    std::size_t pongs_ = 0;
    SocketCaller caller_;  // goes before what its handlers use
    std::shared_ptr<Conversation> conversation_;
};

// The members of a reply to a "fetch".
Json fetched(int status, const std::string& body, const std::string& content_type = "application/json",
             const std::string& final_url = "");

}  // namespace tavro::test
