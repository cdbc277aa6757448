/*
 * Runs the WebSocket client and the HTTP client against a local TLS server and checks which
 * certificates they accept. Both tests go through the same steps: a call while the certificate is
 * not trusted, a call to an address that it does not cover, and one that succeeds. SSL_CERT_FILE
 * is pointed at the server's certificate after the first step, so the order matters.
 */
#include <gmock/gmock.h>

#include "net/client.h"
#include "support/conversation.h"
#include "support/tls_server.h"
#include "support/variable.h"

namespace tavro::test {
namespace {

// Accepts a WebSocket and sends back one short text.
void echo_one_text(TlsStream client) {
    const auto head = client.receive_head();
    client.send(handshake_answer(head.substr(head.find("-Key: ") + 6, 24)));
    // A short masked frame is two bytes of head, four of mask and then the text, so "hello" is
    // complete at 6 + 5 = 11 bytes.
    const auto masked = client.receive_until(
        [](const std::string& got) { return got.size() >= 6 && got.size() == 6u + (got[1] & 0x7F); });
    std::string text;
    for (std::size_t at = 6; at < masked.size(); ++at) text += static_cast<char>(masked[at] ^ masked[2 + (at - 6) % 4]);
    client.send(frame(From::server, kText, text) + close_frame(From::server, 4000));
    client.receive_until([](const std::string&) { return false; });
}

TEST(WebSocketClient, SpeaksTlsOnlyWithAServerWhoseCertificateIsTrustedAndItsOwn) {
    const TlsServer server(echo_one_text);
    const auto refused = testing::ThrowsMessage<net::ClientError>(testing::HasSubstr("certificate verify failed"));
    EXPECT_THAT([&] { SocketCaller().call(server.url("wss://localhost")); }, refused);

    const Variable trusted("SSL_CERT_FILE", server.certificate());
    SocketCaller trusting;
    EXPECT_THAT([&] { trusting.call(server.url("wss://127.0.0.1")); }, refused);
    const auto conversation = trusting.call(server.url("wss://localhost"));
    conversation->send("hello");
    EXPECT_EQ(conversation->receive(), "hello");
    EXPECT_EQ(conversation->wait_for_end().code, 4000);
}

TEST(HttpClient, SpeaksTlsOnlyWithAServerWhoseCertificateIsTrustedAndItsOwn) {
    const TlsServer server([](TlsStream client) {
        const auto head = client.receive_head();
        // The body is the start of the request line itself: "GET / HTTP/1.1" has exactly the 14
        // characters announced.
        client.send("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 14\r\n\r\n" + head.substr(0, 14));
    });
    // The client exists before the variable is set, and the same object must accept the
    // certificate afterwards.
    net::HttpClient client;
    const auto get = [&](const char* address) { return client.send({.url = server.url(address)}).body; };
    const auto refused = testing::ThrowsMessage<net::ClientError>(testing::HasSubstr("certificate"));
    EXPECT_THAT([&] { get("https://localhost"); }, refused);

    const Variable trusted("SSL_CERT_FILE", server.certificate());
    EXPECT_TRUE(net::has_certificate_roots());
    EXPECT_THAT([&] { get("https://127.0.0.1"); }, refused);
    EXPECT_EQ(get("https://localhost"), "GET / HTTP/1.1");
}

}  // namespace
}  // namespace tavro::test
