/*
 * Feeds bytes to an OpenSSL digest context that the object owns: the constructor starts it, add
 * extends it, finish closes it, and check turns a failure into an Error.
 */
#include "base/sha256_stream.h"

#include <openssl/evp.h>

#include "base/error.h"

namespace tavro {

namespace {

void check(bool succeeded) {
    if (!succeeded) throw Error("a SHA-256 digest cannot be computed");
}

}  // namespace

Sha256Stream::Sha256Stream() : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    // EVP_MD_CTX_new returns null when it fails, so the pointer is tested first.
    check(context_ && EVP_DigestInit_ex(context_.get(), EVP_sha256(), nullptr) == 1);
}

void Sha256Stream::add(std::string_view bytes) {
    check(EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size()) == 1);
}

Digest Sha256Stream::finish() {
    Digest digest;
    check(EVP_DigestFinal_ex(context_.get(), digest.data(), nullptr) == 1);
    return digest;
}

}  // namespace tavro
