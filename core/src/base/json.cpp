#include "base/json.h"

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

}  // namespace

std::optional<Json> parse_json(std::string_view text) {
    if (nests_too_deep(text)) return std::nullopt;
    Json value = Json::parse(text, nullptr, /*allow_exceptions=*/false);
    if (value.is_discarded()) return std::nullopt;
    return value;
}

std::string json_text(const Json& value) {
    return value.dump(-1, ' ', /*ensure_ascii=*/false, Json::error_handler_t::replace);
}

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
