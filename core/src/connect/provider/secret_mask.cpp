#include "provider/secret_mask.h"

#include <algorithm>
#include <span>

#include "base/text.h"
#include "provider/escapes.h"

namespace tavro {

namespace {

// The escapes around a secret, from the outside in. An answer may quote JSON in JSON, and an address in an address.
constexpr Escaping kLayers[] = {Escaping::json, Escaping::json, Escaping::markup, Escaping::percent, Escaping::percent};

// The places of the secrets in a text. Both lists ascend, and the entries of one index belong together.
struct Places {
    std::vector<std::size_t> starts, ends;

    // The places come by ascending ends. One that overlaps earlier ones takes them in.
    void add(std::size_t start, std::size_t end) {
        for (; !ends.empty() && start < ends.back(); starts.pop_back(), ends.pop_back())
            start = std::min(start, starts.back());
        starts.push_back(start);
        ends.push_back(end);
    }
    // Sorting the two lists apart pairs overlapping places anew, but they cover the same bytes.
    void merge(const Places& others) {
        starts.insert(starts.end(), others.starts.begin(), others.starts.end());
        ends.insert(ends.end(), others.ends.begin(), others.ends.end());
        std::ranges::sort(starts);
        std::ranges::sort(ends);
    }
};

// The places where the secrets stand as they are, or under one or more of the layers. Gives offsets into the text.
Places places_of(const TextSearch& secrets, std::string_view text, std::span<const Escaping> layers) {
    Places places;
    secrets.find(text, [&](std::size_t start, std::size_t end) { places.add(start, end); });
    for (; !layers.empty(); layers = layers.subspan(1)) {
        const auto plain = unescaped(text, layers.front());
        if (plain.size() == text.size()) continue;
        auto escaped = places_of(secrets, plain, layers.subspan(1));
        to_escaped_offsets(text, layers.front(), escaped.starts);
        to_escaped_offsets(text, layers.front(), escaped.ends);
        places.merge(escaped);
        break;
    }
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
    for (const auto& secret : secrets) hide(secret);
    search_ = TextSearch(hidden_);
}

void SecretMask::add(std::string_view secret) {
    hide(secret);
    search_ = TextSearch(hidden_);
}

void SecretMask::hide(std::string_view secret) {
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
    const auto [starts, ends] = hidden_.empty() ? Places() : places_of(search_, text, kLayers);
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
    if (hidden_.empty() || places_of(search_, json, kLayers).starts.empty()) return result;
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
