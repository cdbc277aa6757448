#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <variant>

#include "base/memory_shares.h"
#include "sandbox/error.h"

namespace tavro::sandbox {

struct TransformOptions {
    // Offered to the code as `hmac(text)`. Without it the code has no such function.
    std::function<std::string(std::string_view)> hmac;
    std::chrono::milliseconds time_limit{50};  // of computing time, for each value
    std::size_t memory_limit = 32 << 20;
    std::stop_token cancel = {};
    // Whose share the memory counts towards; the code waits where that is full. None within SQL: others may wait for
    // the statement, and a value must not depend on what they do.
    std::optional<MemoryOwner> memory = {};
};

// A small pure function written in JavaScript, `function transform(value, ...args)`, compiled once and called often.
//
// The code has no network, file, clock or randomness and cannot compile further code. Equal arguments give equal
// results: nothing that one call does can be seen by another.
//
// One thread at a time may use an object. That thread needs 512 KB of free stack.
class Transform {
  public:
    // Nothing, a number or a text.
    using Result = std::variant<std::monostate, double, std::string>;

    // Throws ScriptError where the code does not parse, or takes more than that memory or a second to compile.
    explicit Transform(std::string_view code, TransformOptions options = {});
    ~Transform();
    Transform(Transform&&) noexcept;
    Transform& operator=(Transform&&) noexcept;

    // Throws ScriptError where the code defines no `transform`, throws, goes over a limit or returns anything else than
    // a text, a number or nothing. A failed call leaves the object usable.
    Result operator()(std::string_view value, std::span<const std::int64_t> arguments = {});

  private:
    class Compiled;
    std::unique_ptr<Compiled> compiled_;
};

}  // namespace tavro::sandbox
