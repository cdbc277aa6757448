/*
 * Takes the certificate file's name from the environment and tests the file by loading it into a
 * throwaway OpenSSL store; without a name the test passes.
 */
#include "net/certificate_roots.h"

#include <openssl/x509_vfy.h>

#include <memory>

#include "base/env.h"

namespace tavro::net {

std::string certificate_roots() { return env_or("SSL_CERT_FILE", ""); }

bool has_certificate_roots() {
    const auto file = certificate_roots();
    const std::unique_ptr<X509_STORE, void (*)(X509_STORE*)> store(X509_STORE_new(), X509_STORE_free);
    return file.empty() || X509_STORE_load_file(store.get(), file.c_str()) == 1;
}

}  // namespace tavro::net
