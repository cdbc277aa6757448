#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/crypto.h"
#include "db/connection.h"
#include "sandbox/transform.h"

namespace tavro {

// JavaScript that rewrites one value of a column: `function transform(value, ...args)`.
struct ColumnScript {
    // With a secret the code can call `hmac(text)`. Never give one to code that agents wrote: whoever may run such a
    // script could try guesses and undo a pseudonym.
    explicit ColumnScript(std::string code, std::optional<Digest> secret = std::nullopt);

    std::string code;
    std::optional<Digest> secret;
    Digest identity;  // of code and secret together
};

// The result of a script as an SQL value. Whole numbers become integers.
db::Value script_value(const sandbox::Transform::Result& result);
// Whether the value has more characters than a script may give.
bool is_too_long(const db::Value& value);

// NULL where the script gives nothing, fails, takes longer than 50 ms or gives too long a text: never the clear value.
// Each thread compiles a script once and keeps it.
db::Value apply_transform(const ColumnScript& script, std::string_view text,
                          std::span<const std::int64_t> arguments = {});

}  // namespace tavro
