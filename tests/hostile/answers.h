#pragma once

#include <random>
#include <string>

#include "support/peer.h"

namespace tavro::test {

// Draws answers, good ones in every form that a service may choose and bad ones of every kind. One thread uses it.
class Answers {
  public:
    explicit Answers(std::uint64_t seed) : random_(seed) {}

    std::size_t below(std::size_t bound) { return std::uniform_int_distribution<std::size_t>(0, bound - 1)(random_); }

    // The value in some encoding, compression and framing, from which a reader gets it back exactly.
    Reply good(const Json& value);
    // The same in UTF-8, as protocols of their own demand.
    Reply good_in_utf8(const Json& value);
    // Letters that the encoding of the next good answer has.
    std::string letters();

    // What no reader can use, or should not. The value is the one that was asked for.
    Reply bad(const Json& value);

  private:
    struct Charset {
        const char* name;
        const char* letters;
    };
    static const Charset kCharsets[];

    Reply framed(std::string body, std::string type);
    std::string bytes(std::size_t most);
    std::string damaged(std::string text);
    Json wrong_kind();

    std::mt19937_64 random_;
    const Charset* charset_ = nullptr;  // of the next good answer
};

}  // namespace tavro::test
