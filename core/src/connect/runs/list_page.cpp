#include "runs/list_page.h"

#include <re2/re2.h>

#include <algorithm>
#include <functional>
#include <string>

#include "base/ascii.h"
#include "base/json.h"
#include "base/text.h"
#include "provider/requests.h"

namespace tavro {

namespace {

constexpr std::string_view kPositions[] = {
    "page", "pageno", "pagenumber", "pagenum",    "pageindex", "paged", "pageoffset", "p",        "offset",
    "skip", "start",  "startat",    "startindex", "from",      "after", "startpage",  "startrow", "currentpage"};
// A larger number is a time or the number of a record, behind which nothing moves.
constexpr std::int64_t kLargestPosition = 100'000'000;

// Names are compared without their spelling: page[number] and pageNumber are one.
bool is_position(std::string_view name, std::string_view value) {
    std::string plain;
    for (const char c : lower(name))
        if (is_digit(c) || (c >= 'a' && c <= 'z')) plain += c;
    const auto number = parse_integer(value);
    return number && *number <= kLargestPosition && std::ranges::count(kPositions, plain) > 0;
}

// Moves the positions out of an object and the objects in it.
void take_positions(Json& object, std::string& positions) {
    Json others = Json::object();
    for (auto& [name, value] : object.items()) {
        if (value.is_object()) take_positions(value, positions);
        if (value.is_structured() || value.is_null() || !is_position(name, bare_text(value)))
            others[name] = std::move(value);
        else
            positions += bare_text(value) + '\n';
    }
    object = std::move(others);
}

// The members around the list of records, which is the longest part of an answer. A member of a record may be called
// like a total.
std::optional<std::int64_t> total_beside_records(std::string_view answer) {
    static const RE2 total(
        R"re((?i)"(?:total(?:_?(?:count|results|records|items|elements|size|rows))?|numFound)"\s*:\s*"?(\d{1,18})\b)re");
    // Others call the length of the page so.
    static const RE2 count(R"re("count"\s*:\s*(\d{1,18})\s*,\s*"(?:next|previous)"\s*:)re");
    const auto start = answer.find('['), end = answer.rfind(']');
    if (start == answer.npos || end == answer.npos) return std::nullopt;
    std::int64_t found = 0;
    for (const auto part : {answer.substr(0, start), answer.substr(end)})
        if (RE2::PartialMatch(part, total, &found) || RE2::PartialMatch(part, count, &found)) return found;
    return std::nullopt;
}

// The place of the quote that ends the text which begins here.
std::size_t end_of_text(std::string_view json, std::size_t at) {
    for (++at; at < json.size() && json[at] != '"'; ++at)
        if (json[at] == '\\') ++at;
    return at;
}

// The elements of the longest list that stands in no other one. They are compared only as they are written, so nothing
// is built from them.
std::vector<std::size_t> elements_of_list(std::string_view json) {
    std::vector<std::size_t> longest, elements;
    std::size_t depth = 0, depth_of_list = 0, begin = 0;
    for (std::size_t at = 0; at < json.size(); ++at) {
        const char c = json[at];
        if (c == '"') at = end_of_text(json, at);
        if (c == '[' || c == '{') ++depth;
        if (c == '[' && depth_of_list == 0) {
            depth_of_list = depth;
            begin = at + 1;
        }
        const bool ends_level = c == ']' || c == '}';
        if (depth_of_list > 0 && depth == depth_of_list && (ends_level || c == ',')) {
            if (at > begin) elements.push_back(std::hash<std::string_view>()(json.substr(begin, at - begin)));
            begin = at + 1;
            if (ends_level) {
                depth_of_list = 0;
                if (elements.size() > longest.size()) longest.swap(elements);
                elements.clear();
            }
        }
        if (ends_level && depth > 0) --depth;
    }
    return longest;
}

}  // namespace

ListPage ListPage::of(const sandbox::HttpRequest& request, std::string_view answer, std::optional<std::int64_t> total) {
    const std::string_view path = request.path;
    const auto end = std::min(path.find('?'), path.size());
    auto fields = net::form_decode(path.substr(std::min(end + 1, path.size())));
    std::ranges::move(form_fields(parse_json(request.query).value_or(nullptr)), std::back_inserter(fields));
    std::ranges::sort(fields);

    std::string list = request.method + ' ' + std::string(path.substr(0, end)), positions;
    for (const auto& [name, value] : fields) {
        if (is_position(name, value)) {
            positions += value + '\n';
        } else {
            list += '\n' + name + '=' + value;
        }
    }
    Json body = parse_json(request.body).value_or(nullptr);
    if (body.is_object()) take_positions(body, positions);
    list += '\n' + json_text(body);
    const std::hash<std::string> hash;
    return {hash(list), hash(positions), total ? total : total_beside_records(answer), elements_of_list(answer)};
}

}  // namespace tavro
