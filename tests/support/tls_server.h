/*
 * Puts TLS on top of `RawServer`: each connection gets a handshake with a certificate made at
 * construction, and then `talk` exchanges plain text through a `TlsStream`. The server's thread
 * uses the context and `talk_`, so `server_` is started last and, as the last member, destroyed
 * first. A client can check the certificate against the PEM file.
 */
#pragma once

#include <openssl/pem.h>
#include <openssl/ssl.h>

#include <csignal>
#include <functional>
#include <optional>

#include "support/raw_socket.h"
#include "support/space.h"

namespace tavro::test {

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

// The server's end of one connection.
struct TlsStream {
    // Borrowed from `serve`, which frees it when `talk` returns.
    SSL* tls;

    // Gives less when the client leaves.
    std::string receive_until(const std::function<bool(const std::string&)>& enough) {
        std::string got;
        // Reading single bytes leaves whatever follows the wanted end for the next call. `enough`
        // is asked before each read, so it also sees the empty text.
        for (char byte; !enough(got) && SSL_read(tls, &byte, 1) == 1;) got += byte;
        return got;
    }
    std::string receive_head() {
        return receive_until([](const std::string& got) { return got.ends_with("\r\n\r\n"); });
    }
    void send(const std::string& bytes) { SSL_write(tls, bytes.data(), std::ssize(bytes)); }
};

// Serves one connection at a time as "localhost", with a certificate that it signed itself. Like most servers it agrees
// to the first protocol that a client offers.
class TlsServer {
  public:
    explicit TlsServer(std::function<void(TlsStream)> talk) : talk_(std::move(talk)) {
        // Otherwise a write to a connection that the client has closed could end the whole test
        // program. This holds for the entire process.
        std::signal(SIGPIPE, SIG_IGN);
        certify();
        SSL_CTX_set_alpn_select_cb(context_.get(), choose_first_protocol, nullptr);
        server_.emplace([this](const Descriptor& socket) { serve(socket); });
    }

    std::string url(const std::string& scheme_and_host) const {
        return scheme_and_host + ":" + std::to_string(server_->port());
    }
    std::filesystem::path certificate() const { return folder_.path() / "certificate.pem"; }

  private:
    void certify() {
        const Owned<EVP_PKEY> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
        const Owned<X509> made(X509_new(), X509_free);
        auto* name = X509_get_subject_name(made.get());
        X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("localhost"), -1,
                                   -1, 0);
        X509_set_issuer_name(made.get(), name);
        // Valid from a minute ago until an hour from now; a server kept longer fails the client's
        // check of dates.
        X509_gmtime_adj(X509_getm_notBefore(made.get()), -60);
        X509_gmtime_adj(X509_getm_notAfter(made.get()), 3600);
        X509_set_pubkey(made.get(), key.get());
        // The signature covers the fields set above, so they must not change after it.
        X509_sign(made.get(), key.get(), EVP_sha256());
        SSL_CTX_use_certificate(context_.get(), made.get());
        SSL_CTX_use_PrivateKey(context_.get(), key.get());
        const Owned<BIO> file(BIO_new_file(certificate().c_str(), "w"), BIO_free_all);
        PEM_write_bio_X509(file.get(), made.get());
    }

    // The offer is a list of names, each after its length: 2, "h2", 8, "http/1.1" gives size 2 and
    // the name "h2". The result points into the offer and is not a copy.
    static int choose_first_protocol(SSL*, const unsigned char** name, unsigned char* size,
                                     const unsigned char* offered, unsigned, void*) {
        *size = offered[0];
        *name = offered + 1;
        return SSL_TLSEXT_ERR_OK;
    }

    void serve(const Descriptor& socket) {
        const Owned<SSL> tls(SSL_new(context_.get()), SSL_free);
        // This does not take over the descriptor, which `socket` still owns. When the handshake
        // fails, `talk` is not called.
        SSL_set_fd(tls.get(), socket.number());
        if (SSL_accept(tls.get()) == 1) talk_({tls.get()});
    }

    const std::function<void(TlsStream)> talk_;
    TempFolder folder_;
    const Owned<SSL_CTX> context_{SSL_CTX_new(TLS_server_method()), SSL_CTX_free};
    std::optional<RawServer> server_;
};

}  // namespace tavro::test
