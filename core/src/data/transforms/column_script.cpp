/*
 * Runs a column script on one text and turns the outcome into an SQL value. Compiled scripts are
 * kept per thread under the script's identity, so the rows of a query share one compilation; each
 * result then goes through conversion and the length check, and a script error ends as NULL.
 */
#include "transforms/column_script.h"

#include <cmath>
#include <map>

#include "base/text.h"
#include "policy/masks.h"

namespace tavro {

namespace {

sandbox::Transform compile(const ColumnScript& script) {
    sandbox::TransformOptions options;
    if (script.secret) {
        options.hmac = [secret = *script.secret](std::string_view text) {
            return hex(hmac_sha256(bytes_of(secret), text));
        };
    }
    return sandbox::Transform(script.code, std::move(options));
}

// The script as this thread has compiled it.
sandbox::Transform& compiled(const ColumnScript& script) {
    // More than any one query has masked columns, or each row would compile them anew.
    constexpr std::size_t kMost = 32;
    thread_local std::map<Digest, sandbox::Transform> scripts;
    if (const auto found = scripts.find(script.identity); found != scripts.end()) return found->second;
    auto transform = compile(script);
    // A full map is emptied as a whole: the 33rd script drops the 32 before it. That ends
    // references handed out earlier.
    if (scripts.size() == kMost) scripts.clear();
    return scripts.emplace(script.identity, std::move(transform)).first->second;
}

}  // namespace

// The identity covers the secret too, so the same code under two secrets gets two compiled
// entries.
ColumnScript::ColumnScript(std::string text, std::optional<Digest> key)
    : code(std::move(text)), secret(key), identity(secret ? hmac_sha256(bytes_of(*secret), code) : sha256(code)) {}

db::Value script_value(const sandbox::Transform::Result& result) {
    if (const auto* text = std::get_if<std::string>(&result)) return *text;
    const auto* number = std::get_if<double>(&result);
    if (!number) return nullptr;
    // 2^63 is excluded because it does not fit the integer type. So 3.0 becomes 3, while 2.5, NaN
    // and infinity stay doubles.
    const bool whole = std::trunc(*number) == *number && *number >= -0x1p63 && *number < 0x1p63;
    return whole ? db::Value(static_cast<std::int64_t>(*number)) : db::Value(*number);
}

bool is_too_long(const db::Value& value) {
    return char_count(db::text_of(value).value_or("")) > kMostTransformCharacters;
}

db::Value apply_transform(const ColumnScript& script, std::string_view text, std::span<const std::int64_t> arguments) {
    try {
        auto value = script_value(compiled(script)(text, arguments));
        if (is_too_long(value)) return nullptr;
        return value;
    } catch (const sandbox::ScriptError&) {
        return nullptr;
    }
}

}  // namespace tavro
