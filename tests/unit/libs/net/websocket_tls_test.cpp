#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>

#include <csignal>
#include <thread>

#include "net/client_error.h"
#include "support/conversation.h"
#include "support/raw_socket.h"
#include "support/space.h"
#include "support/variable.h"

namespace tavro::test {
namespace {

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

// Accepts WebSockets over TLS as "localhost", with a certificate that it signed itself, and sends back one short text.
class TlsEcho {
  public:
    TlsEcho() {
        std::signal(SIGPIPE, SIG_IGN);
        certify();
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        ::bind(listener_.number(), reinterpret_cast<sockaddr*>(&address), size);
        ::listen(listener_.number(), 4);
        ::getsockname(listener_.number(), reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        thread_ = std::jthread([this](const std::stop_token& ending) {
            while (!ending.stop_requested()) serve(Descriptor(::accept(listener_.number(), nullptr, nullptr)));
        });
    }

    ~TlsEcho() {
        thread_.request_stop();
        const RawSocket wakes_the_thread(port_);
    }

    std::string url(const std::string& host) const { return "wss://" + host + ":" + std::to_string(port_); }
    std::filesystem::path certificate() const { return folder_.path() / "certificate.pem"; }

  private:
    void certify() {
        const Owned<EVP_PKEY> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
        const Owned<X509> made(X509_new(), X509_free);
        auto* name = X509_get_subject_name(made.get());
        X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("localhost"), -1,
                                   -1, 0);
        X509_set_issuer_name(made.get(), name);
        X509_gmtime_adj(X509_getm_notBefore(made.get()), -60);
        X509_gmtime_adj(X509_getm_notAfter(made.get()), 3600);
        X509_set_pubkey(made.get(), key.get());
        X509_sign(made.get(), key.get(), EVP_sha256());
        SSL_CTX_use_certificate(context_.get(), made.get());
        SSL_CTX_use_PrivateKey(context_.get(), key.get());
        const Owned<BIO> file(BIO_new_file(certificate().c_str(), "w"), BIO_free_all);
        PEM_write_bio_X509(file.get(), made.get());
    }

    void serve(const Descriptor& socket) {
        const Owned<SSL> tls(SSL_new(context_.get()), SSL_free);
        SSL_set_fd(tls.get(), socket.number());
        if (SSL_accept(tls.get()) != 1) return;
        std::string got;
        const auto receive_until = [&](const auto& enough) {
            for (char byte; !enough() && SSL_read(tls.get(), &byte, 1) == 1;) got += byte;
            return std::exchange(got, "");
        };
        const auto send = [&](const std::string& bytes) { SSL_write(tls.get(), bytes.data(), std::ssize(bytes)); };

        const auto head = receive_until([&] { return got.ends_with("\r\n\r\n"); });
        send(handshake_answer(head.substr(head.find("-Key: ") + 6, 24)));
        const auto masked = receive_until([&] { return got.size() >= 6 && got.size() == 6u + (got[1] & 0x7F); });
        std::string text;
        for (std::size_t at = 6; at < masked.size(); ++at)
            text += static_cast<char>(masked[at] ^ masked[2 + (at - 6) % 4]);
        send(frame(From::server, kText, text) + close_frame(From::server, 4000));
        receive_until([] { return false; });
    }

    TempFolder folder_;
    const Owned<SSL_CTX> context_{SSL_CTX_new(TLS_server_method()), SSL_CTX_free};
    const Descriptor listener_{::socket(AF_INET, SOCK_STREAM, 0)};
    int port_ = 0;
    std::jthread thread_;
};

TEST(WebSocketClient, SpeaksTlsOnlyWithAServerWhoseCertificateIsTrustedAndItsOwn) {
    const TlsEcho server;
    const auto refused = testing::ThrowsMessage<net::ClientError>(testing::HasSubstr("certificate verify failed"));
    EXPECT_THAT([&] { SocketCaller().call(server.url("localhost")); }, refused);

    const Variable trusted("SSL_CERT_FILE", server.certificate());
    SocketCaller trusting;
    EXPECT_THAT([&] { trusting.call(server.url("127.0.0.1")); }, refused);
    const auto conversation = trusting.call(server.url("localhost"));
    conversation->send("hello");
    EXPECT_EQ(conversation->receive(), "hello");
    EXPECT_EQ(conversation->wait_for_end().code, 4000);
}

}  // namespace
}  // namespace tavro::test
