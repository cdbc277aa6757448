#include "net/client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "base/error.h"
#include "net/server.h"

namespace tavro::net {
namespace {

using namespace std::chrono_literals;

Response answer(const Request& request) {
    Response response;
    response.headers = {{"X-Method", request.method}};
    if (request.path == "/moved") {
        response.status = 302;
        response.headers.add("Location", "/elsewhere");
    }
    if (request.path == "/slow") std::this_thread::sleep_for(1s);
    if (request.path == "/headers")
        for (const auto& [name, value] : request.headers) response.body += name + "=" + value + "\n";
    else
        response.body = request.body;
    return response;
}

class ClientTest : public testing::Test {
  protected:
    // A proxy of the environment that answers nothing must not be asked for this machine's own servers.
    ClientTest() { ::setenv("http_proxy", "http://127.0.0.1:1", 1); }
    ~ClientTest() override { ::unsetenv("http_proxy"); }

    ClientRequest request(const std::string& path) {
        ClientRequest request;
        request.url = "http://127.0.0.1:" + std::to_string(server_.port()) + path;
        return request;
    }

    std::string failure(const ClientRequest& request) {
        try {
            client_.send(request);
            return "";
        } catch (const Error& error) {
            return error.what();
        }
    }

    BlockingPool pool_;
    Server server_{{}, pool_, [](const Request&) {
                       Plan plan;
                       plan.handle = answer;
                       return plan;
                   }};
    HttpClient client_;
};

TEST_F(ClientTest, SendsTheRequestAsItIs) {
    auto sent = request("/headers");
    sent.method = "POST";
    sent.headers = {{"X-Empty", ""}, {"Authorization", "Bearer t"}};
    sent.body = std::string(1'500'000, 'b');
    EXPECT_EQ(client_.send(sent).body, "Host=127.0.0.1:" + std::to_string(server_.port()) +
                                           "\nX-Empty=\nAuthorization=Bearer t\nContent-Length=1500000\n");
    // The same connection serves methods with and without a body in turn.
    for (const std::string method : {"DELETE", "HEAD", "PUT", "GET", "PATCH", "REPORT"}) {
        auto next = request("/");
        next.method = method;
        if (method.starts_with('P')) next.body = std::string("a\0b", 3);
        const auto response = client_.send(next);
        EXPECT_EQ(response.headers.find("x-method"), method);
        EXPECT_EQ(response.body, next.body);
    }
}

TEST_F(ClientTest, RedirectsAreAnswers) {
    const auto response = client_.send(request("/moved"));
    EXPECT_EQ(response.status, 302);
    EXPECT_EQ(response.headers.find("location"), "/elsewhere");
}

TEST_F(ClientTest, FailsWithTheReason) {
    auto slow = request("/slow");
    slow.timeout = 100ms;
    EXPECT_THAT(failure(slow), testing::HasSubstr("timed out"));

    auto long_answer = request("/");
    long_answer.method = "PUT";
    long_answer.body = "12345";
    long_answer.max_bytes = 5;
    EXPECT_EQ(client_.send(long_answer).body, "12345");
    long_answer.max_bytes = 4;
    EXPECT_EQ(failure(long_answer), "the answer is longer than 4 bytes");

    auto split = request("/");
    split.headers = {{"X-Name", "a\r\nX-Other: b"}};
    EXPECT_EQ(failure(split), "header 'X-Name' is not valid");

    ClientRequest file;
    file.url = "file:///etc/passwd";
    EXPECT_THAT(failure(file), testing::HasSubstr("not a valid"));

    server_.stop();
    EXPECT_THAT(failure(request("/")), testing::HasSubstr("connect"));
}

}  // namespace
}  // namespace tavro::net
