#include "base/json.h"

#include <algorithm>
#include <charconv>
#include <unordered_map>

namespace tavro {

namespace {

constexpr int kMaxDepth = 128;

// The parser recurses neither on objects nor on arrays, but writing, copying and destroying a value do. Depth is
// therefore bounded before anything is built.
bool nests_too_deep(std::string_view text) {
    int depth = 0;
    bool in_string = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (in_string) {
            if (c == '\\') {
                ++i;
            } else if (c == '"') {
                in_string = false;
            }
        } else if (c == '"') {
            in_string = true;
        } else if (c == '[' || c == '{') {
            if (++depth > kMaxDepth) return true;
        } else if (c == ']' || c == '}') {
            --depth;
        }
    }
    return false;
}

// Builds the value that the parser reads. The library's own builder compares each new member with all earlier ones: an
// object of 2 MB would take it half a minute. This one looks members up once an object has many.
class Builder {
  public:
    Json take() { return std::move(root_); }

    bool null() { return add(nullptr); }
    bool boolean(bool value) { return add(value); }
    bool number_integer(Json::number_integer_t value) { return add(value); }
    bool number_unsigned(Json::number_unsigned_t value) { return add(value); }
    bool number_float(Json::number_float_t value, const std::string& literal) {
        // A whole number that no type of 64 bits holds may be a key, which must keep its digits.
        const bool whole = literal.find_first_of(".eE") == std::string::npos;
        return whole ? add(literal) : add(value);
    }
    bool string(std::string& value) { return add(std::move(value)); }
    bool binary(Json::binary_t&) { return false; }  // JSON text has none

    bool start_object(std::size_t) { return open(Json::object()); }
    bool start_array(std::size_t) { return open(Json::array()); }
    bool end_object() { return close(); }
    bool end_array() { return close(); }

    bool key(std::string& name) {
        Level& level = levels_.back();
        auto& members = level.value->get_ref<Json::object_t&>();
        level.member = find_member(level, members, name);
        if (level.member == members.size()) {
            if (!level.positions.empty()) level.positions.emplace(name, members.size());
            if (members.size() == members.capacity()) grow(members);
            members.emplace_back(std::move(name), nullptr);
        }
        return true;
    }

    bool parse_error(std::size_t, const std::string&, const Json::exception&) { return false; }

  private:
    static constexpr std::size_t kMany = 32;

    // An array or object that is not complete yet.
    struct Level {
        Json* value;
        std::size_t member = 0;                                       // of an object: where the next value goes
        std::unordered_map<std::string, std::size_t> positions = {};  // empty while the members are few
    };

    // The names are constant, so the vector's own growth would copy every member with all that it holds.
    static void grow(Json::object_t& members) {
        Json::object_t larger;
        larger.reserve(std::max<std::size_t>(2 * members.size(), 4));
        for (auto& [name, value] : members) larger.emplace_back(name, std::move(value));
        members.swap(larger);
    }

    static std::size_t find_member(Level& level, const Json::object_t& members, const std::string& name) {
        if (members.size() < kMany) return members.find(name) - members.begin();
        if (level.positions.empty()) {
            for (const auto& member : members) level.positions.emplace(member.first, level.positions.size());
        }
        const auto found = level.positions.find(name);
        return found == level.positions.end() ? members.size() : found->second;
    }

    Json& place(Json value) {
        if (levels_.empty()) return root_ = std::move(value);
        Level& level = levels_.back();
        if (level.value->is_array()) {
            level.value->push_back(std::move(value));
            return level.value->back();
        }
        return level.value->get_ref<Json::object_t&>().begin()[level.member].second = std::move(value);
    }
    bool add(Json value) {
        place(std::move(value));
        return true;
    }
    bool open(Json value) {
        levels_.push_back({&place(std::move(value))});
        return true;
    }
    bool close() {
        levels_.pop_back();
        return true;
    }

    Json root_;
    std::vector<Level> levels_;
};

// The unit that "\\uXXXX" stands for at the start of the text.
std::optional<unsigned> escaped_unit(std::string_view text) {
    unsigned unit = 0;
    if (!text.starts_with("\\u") || text.size() < 6) return std::nullopt;
    const auto end = std::from_chars(text.data() + 2, text.data() + 6, unit, 16);
    return end.ptr == text.data() + 6 ? std::optional(unit) : std::nullopt;
}

}  // namespace

std::optional<Json> parse_json(std::string_view text) {
    if (nests_too_deep(text)) return std::nullopt;
    if (Builder builder; Json::sax_parse(text, &builder)) return builder.take();
    const auto whole = with_whole_characters(std::string(text));
    Builder builder;
    if (whole == text || !Json::sax_parse(whole, &builder)) return std::nullopt;
    return builder.take();
}

std::string with_whole_characters(std::string text) {
    std::string whole;
    std::size_t done = 0;
    for (auto at = text.find('\\'); at < text.size(); at = text.find('\\', at)) {
        const auto unit = escaped_unit(std::string_view(text).substr(at));
        if (!unit || *unit < 0xD800 || *unit > 0xDFFF) {
            at += 2;
            continue;
        }
        const auto next = escaped_unit(std::string_view(text).substr(std::min(at + 6, text.size())));
        if (*unit < 0xDC00 && next && *next >= 0xDC00 && *next <= 0xDFFF) {
            at += 12;
            continue;
        }
        whole.append(text, done, at - done).append("\\ufffd");
        done = at += 6;
    }
    return done == 0 ? text : whole.append(text, done);
}

std::string json_text(const Json& value) {
    return value.dump(-1, ' ', /*ensure_ascii=*/false, Json::error_handler_t::replace);
}

std::string bare_text(const Json& value) { return value.is_string() ? value.get<std::string>() : json_text(value); }

std::string text_or_empty(const Json& value) { return value.is_string() ? value.get<std::string>() : ""; }

const Json& member(const Json& value, std::string_view name) {
    static const Json none = nullptr;
    if (!value.is_object()) return none;
    const auto found = value.find(name);
    return found == value.end() ? none : *found;
}

std::optional<std::vector<std::string>> text_list(const Json& value) {
    if (!value.is_array()) return std::nullopt;
    std::vector<std::string> texts;
    for (const auto& element : value) {
        if (!element.is_string()) return std::nullopt;
        texts.push_back(element.get<std::string>());
    }
    return texts;
}

std::vector<std::string> stored_text_list(std::string_view text) {
    const auto value = parse_json(text);
    return value ? text_list(*value).value_or(std::vector<std::string>{}) : std::vector<std::string>{};
}

std::string text_list_json(std::span<const std::string> texts) {
    Json list = Json::array();
    for (const auto& text : texts) list.push_back(text);
    return json_text(list);
}

}  // namespace tavro
