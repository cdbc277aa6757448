#include "provider/masked_texts.h"

#include <algorithm>
#include <set>

#include "base/crypto.h"
#include "base/text.h"
#include "connections/stream_progress.h"

namespace tavro {

namespace {

constexpr const char* kStateName = "__masked";  // no stream has such a name
constexpr std::size_t kMostTexts = 10'000;

StreamKey state_key(const ProviderCallContext& context) {
    return {context.snapshot.connector.name, kStateName, context.snapshot.connection};
}

std::set<std::string> read_digests(db::Connection& db, const StreamKey& key) {
    const auto list = stored_text_list(stream_state_read(db, key).value_or("[]"));
    return {list.begin(), list.end()};
}

std::string digest_of(const std::string& text) { return hex(sha256(text)).substr(0, 16); }

bool is_masked(const std::set<std::string>& digests, const Json& value) {
    if (value.is_structured())
        return std::ranges::any_of(value, [&](const Json& item) { return is_masked(digests, item); });
    return value.is_string() && digests.contains(digest_of(value.get<std::string>()));
}

}  // namespace

void keep_masked_texts(ProviderCallContext& context) {
    const auto texts = context.masked_texts();
    if (texts.empty()) return;
    const auto key = state_key(context);
    auto digests = read_digests(*store_reader(context.store), key);
    const auto known = digests.size();
    for (const auto& text : texts)
        if (digests.size() < kMostTexts) digests.insert(digest_of(text));
    if (digests.size() == known) return;
    with_writer(context.store, "system", [&](db::Connection& db) { save_stream_state(db, key, json_text(digests)); });
}

void refuse_masked_texts(ProviderCallContext& context, const Json& request) {
    if (json_text(request).find("***") == std::string::npos) return;
    const auto digests = read_digests(*store_reader(context.store), state_key(context));
    for (const auto& [column, value] : member(request, "row").items())
        if (is_masked(digests, value) || is_masked(digests, member(member(request, "old"), column)))
            context.note_masked(value);
}

}  // namespace tavro
