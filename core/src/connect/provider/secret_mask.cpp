#include "provider/secret_mask.h"

#include <algorithm>
#include <cstring>
#include <unordered_set>

#include "base/text.h"
#include "net/http.h"
#include "net/url.h"

namespace tavro {

namespace {

// Masking shorter texts would spoil too many records by chance.
constexpr std::size_t kShortestSecret = 6;

// Unlike std::string_view::find, memmem takes linear time whatever a provider sends.
std::size_t find_from(std::string_view text, std::string_view secret, std::size_t from) {
    if (text.size() - from < secret.size()) return text.npos;
    const void* found = ::memmem(text.data() + from, text.size() - from, secret.data(), secret.size());
    return found ? static_cast<const char*>(found) - text.data() : text.npos;
}

}  // namespace

void SecretMask::add(std::string_view secret) {
    if (covers(secret)) return;
    const std::string forms[] = {std::string(secret), std::string(trim(secret)), net::percent_encode(secret),
                                 net::form_encode({{"", std::string(secret)}}).substr(1)};
    for (const auto& form : forms)
        if (!covers(form)) hidden_.push_back(form);
}

bool SecretMask::covers(std::string_view secret) const {
    return secret.size() < kShortestSecret || contains(hidden_, secret);
}

std::size_t SecretMask::longest() const {
    std::size_t longest = 0;
    for (const auto& secret : hidden_) longest = std::max(longest, secret.size());
    return longest;
}

std::string SecretMask::masked(std::string_view text, std::size_t limit) const {
    limit = std::min(limit, text.size());
    std::vector<std::size_t> next;  // where each secret occurs next
    for (const auto& secret : hidden_) next.push_back(find_from(text, secret, 0));

    std::string result;
    result.reserve(limit);
    std::size_t done = 0;
    while (!next.empty()) {
        const auto first = std::ranges::min_element(next);
        if (*first >= limit) break;
        const auto& secret = hidden_[first - next.begin()];
        if (*first >= done) result.append(text, done, *first - done).append("***");
        done = std::max(done, *first + secret.size());
        *first = find_from(text, secret, *first + secret.size());
    }
    if (done < limit) result.append(text, done, limit - done);
    return result;
}

bool SecretMask::occurs_in(std::string_view text) const {
    return std::ranges::any_of(hidden_, [&](const auto& secret) { return find_from(text, secret, 0) != text.npos; });
}

bool SecretMask::mask_json(Json& value) const {
    if (value.is_string()) {
        auto& text = value.get_ref<std::string&>();
        if (!occurs_in(text)) return false;
        text = masked(text);
        return true;
    }
    if (!value.is_structured()) return false;
    bool found = false;
    for (auto& item : value) found |= mask_json(item);
    const auto secret_name = [&](const auto& member) { return occurs_in(member.first); };
    if (!value.is_object() || std::ranges::none_of(value.get_ref<Json::object_t&>(), secret_name)) return found;
    mask_names(value);
    return true;
}

// Of members whose names become the same, the first stays.
void SecretMask::mask_names(Json& object) const {
    Json::object_t members;
    members.reserve(object.size());
    std::unordered_set<std::string> names;
    for (auto& [name, value] : object.get_ref<Json::object_t&>()) {
        const auto [shown, is_new] = names.insert(masked(name));
        if (is_new) members.emplace_back(*shown, std::move(value));
    }
    object = std::move(members);
}

}  // namespace tavro
