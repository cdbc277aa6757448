#pragma once

#include <memory>
#include <string_view>

#include "base/crypto.h"

struct evp_md_ctx_st;

namespace tavro {

// The SHA-256 digest of bytes that arrive in pieces.
class Sha256Stream {
  public:
    Sha256Stream();

    void add(std::string_view bytes);
    // Nothing may be added afterwards.
    Digest finish();

  private:
    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> context_;
};

}  // namespace tavro
