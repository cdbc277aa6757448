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
    std::vector<std::string> taken;
    for (auto& [name, value] : object.items()) {
        if (value.is_object()) take_positions(value, positions);
        if (value.is_structured() || value.is_null() || !is_position(name, bare_text(value))) continue;
        positions += bare_text(value) + '\n';
        taken.push_back(name);
    }
    for (const auto& name : taken) object.erase(name);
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
    return {hash(list), hash(positions), total ? total : total_beside_records(answer)};
}

}  // namespace tavro
