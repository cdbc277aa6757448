#include "transforms/column_script.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/text.h"
#include "db/connection.h"
#include "policy/masks.h"

namespace tavro {

namespace {

// The scripts that a thread has compiled, the last used at the end.
class CompiledScripts {
  public:
    sandbox::Transform& get(const ColumnScript& script) {
        const auto found = std::ranges::find(entries_, script.identity, &Entry::identity);
        if (found != entries_.end()) {
            std::rotate(found, found + 1, entries_.end());
        } else {
            Entry entry{script.identity, compile(script)};
            if (entries_.size() == kMost) entries_.erase(entries_.begin());
            entries_.push_back(std::move(entry));
        }
        return entries_.back().transform;
    }

  private:
    // The cache must hold more scripts than any one query has masked columns, or each row would compile them anew.
    static constexpr std::size_t kMost = 32;

    struct Entry {
        Digest identity;
        sandbox::Transform transform;
    };

    static sandbox::Transform compile(const ColumnScript& script) {
        sandbox::TransformOptions options;
        if (script.secret) {
            options.hmac = [secret = *script.secret](std::string_view text) {
                return hex(hmac_sha256(bytes_of(secret), text));
            };
        }
        return sandbox::Transform(script.code, std::move(options));
    }

    std::vector<Entry> entries_;
};

}  // namespace

ColumnScript::ColumnScript(std::string text, std::optional<Digest> key)
    : code(std::move(text)), secret(key), identity(secret ? hmac_sha256(bytes_of(*secret), code) : sha256(code)) {}

db::Value script_value(const sandbox::Transform::Result& result) {
    if (const auto* text = std::get_if<std::string>(&result)) return *text;
    const auto* number = std::get_if<double>(&result);
    if (!number) return nullptr;
    const bool whole = std::trunc(*number) == *number && *number >= -0x1p63 && *number < 0x1p63;
    return whole ? db::Value(static_cast<std::int64_t>(*number)) : db::Value(*number);
}

bool is_too_long(const db::Value& value) {
    return char_count(db::text_of(value).value_or("")) > kMostTransformCharacters;
}

db::Value apply_transform(const ColumnScript& script, std::string_view text, std::span<const std::int64_t> arguments) {
    thread_local CompiledScripts compiled;
    try {
        auto value = script_value(compiled.get(script)(text, arguments));
        if (is_too_long(value)) return nullptr;
        return value;
    } catch (const sandbox::ScriptError&) {
        return nullptr;
    }
}

}  // namespace tavro
