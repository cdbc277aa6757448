#include "provider/secret_mask.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "base/text.h"
#include "provider/escapes.h"

namespace tavro {

namespace {

// The escapes around a secret, from the outside in. An answer may quote JSON in JSON, and an address in an address.
constexpr Escaping kLayers[] = {Escaping::json, Escaping::json, Escaping::markup, Escaping::percent, Escaping::percent};

// The places of the secrets in a text, which may overlap. Both lists ascend: sorted apart they cover the same bytes.
struct Places {
    std::vector<std::size_t> starts, ends;
};

void find_all(std::string_view secret, std::string_view text, Places& places) {
    for (std::size_t at = 0, end = 0;; ++at) {
        const void* found = memmem(text.data() + at, text.size() - at, secret.data(), secret.size());
        if (!found) return;
        at = static_cast<std::size_t>(static_cast<const char*>(found) - text.data());
        if (at < end) {
            places.ends.pop_back();  // the one before goes on here
        } else {
            places.starts.push_back(at);
        }
        places.ends.push_back(end = at + secret.size());
    }
}

// The places where the secrets stand as they are, or under one or more of the layers. Gives offsets into the text.
Places places_of(const std::vector<std::string>& secrets, std::string_view text, std::span<const Escaping> layers) {
    Places places;
    for (; !layers.empty(); layers = layers.subspan(1)) {
        const auto plain = unescaped(text, layers.front());
        if (plain.size() == text.size()) continue;
        places = places_of(secrets, plain, layers.subspan(1));
        to_escaped_offsets(text, layers.front(), places.starts);
        to_escaped_offsets(text, layers.front(), places.ends);
        break;
    }
    for (const auto& secret : secrets) find_all(secret, text, places);
    std::ranges::sort(places.starts);
    std::ranges::sort(places.ends);
    return places;
}

// Where the text of a JSON text ends that begins at this quotation mark.
std::size_t end_of_text(std::string_view json, std::size_t start) {
    auto at = start + 1;
    while (at < json.size() && json[at] != '"') at += json[at] == '\\' ? 2 : 1;
    return at + 1;
}

}  // namespace

SecretMask::SecretMask(const std::vector<std::string>& secrets) {
    for (const auto& secret : secrets) add(secret);
}

void SecretMask::add(std::string_view secret) {
    // A header loses the blanks at its ends, and a form writes a blank as "+".
    for (const auto& form : {std::string(secret), std::string(trim(secret)), replace_all(secret, " ", "+")}) {
        if (covers(form)) continue;
        hidden_.push_back(form);
        shortest_ = std::min(shortest_, form.size());
    }
}

bool SecretMask::covers(std::string_view secret) const {
    return secret.size() < kShortestSecret || contains(hidden_, secret);
}

std::string SecretMask::masked(std::string_view text) const {
    const auto [starts, ends] = hidden_.empty() ? Places() : places_of(hidden_, text, kLayers);
    std::string result;
    result.reserve(text.size());
    std::size_t done = 0;
    for (std::size_t i = 0; i < starts.size(); ++i) {
        if (starts[i] >= done) result.append(text, done, starts[i] - done).append("***");
        done = ends[i];
    }
    return result.append(text, std::min(done, text.size()));
}

SecretMask::MaskedJson SecretMask::masked_json(std::string_view json) const {
    MaskedJson result{std::string(json)};
    if (hidden_.empty() || places_of(hidden_, json, kLayers).starts.empty()) return result;
    // What only claims to be JSON may show a secret anywhere.
    if (!parse_json(json)) return {masked(json)};
    result.text.clear();
    for (std::size_t done = 0; done < json.size();) {
        const auto start = std::min(json.find('"', done), json.size());
        result.text.append(json, done, start - done);
        done = std::min(end_of_text(json, start), json.size());
        const auto text = json.substr(start, done - start);
        const auto shown = masked(text);
        if (shown != text) result.changed.push_back(parse_json(shown).value_or(shown));
        result.text += shown;
    }
    return result;
}

void SecretMask::mask_json(Json& value) const {
    if (hidden_.empty()) return;
    if (value.is_object()) mask_names(value);
    if (value.is_structured()) {
        for (auto& item : value) mask_json(item);
    } else if (value.is_string()) {
        if (auto text = changed(value.text())) value = std::move(*text);
    }
}

std::optional<std::string> SecretMask::changed(std::string_view text) const {
    // An escape only makes a secret longer.
    if (text.size() < shortest_) return std::nullopt;
    auto result = masked(text);
    return result == text ? std::nullopt : std::optional(std::move(result));
}

// Names cannot be changed in place.
void SecretMask::mask_names(Json& object) const {
    const auto members = object.items();
    if (std::ranges::none_of(members, [&](const auto& entry) { return changed(entry.key()).has_value(); })) return;
    CompactVector<JsonMember> renamed;
    renamed.reserve(members.size());
    for (auto& [name, value] : members) renamed.emplace_back(masked(name), std::move(value));
    object = std::move(renamed);
}

}  // namespace tavro
