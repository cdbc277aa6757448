/*
 * Recursive helpers that edit a JSON value and list the places in it; paths_in() writes paths in
 * the form that at_path() follows.
 */
#include "support/json_changes.h"

#include "base/text.h"

namespace tavro::test {

void merge(Json& value, const Json& changes) {
    if (!changes.is_object()) {
        value = changes;
        return;
    }
    // A missing or plain value becomes an object first: {"a":{"b":null}} merged into {} gives
    // {"a":{}}.
    if (!value.is_object()) value = Json::object();
    for (const auto& [name, change] : changes.items()) {
        if (change.is_null())
            value.erase(name);
        else
            merge(value[name], change);
    }
}

Json& at_path(Json& value, std::string_view path) {
    auto* at = &value;
    // The leading slash is cut, and min() keeps substr() from throwing on an empty path. An array
    // index must exist, while [] adds a missing member.
    for (const auto& step : split(path.substr(std::min<std::size_t>(1, path.size())), '/'))
        if (!step.empty()) at = at->is_array() ? &at->at(std::stoul(std::string(step))) : &(*at)[step];
    return *at;
}

std::vector<std::string> paths_in(const Json& value) {
    std::vector<std::string> paths;
    const auto add = [&](const std::string& step, const Json& part) {
        paths.push_back("/" + step);
        // {"a":[5]} gives "/a" and then "/a/0".
        for (const auto& path : paths_in(part)) paths.push_back("/" + step + path);
    };
    if (value.is_object())
        for (const auto& [name, part] : value.items()) add(name, part);
    if (value.is_array())
        for (std::size_t i = 0; i < value.size(); ++i) add(std::to_string(i), value[i]);
    return paths;
}

}  // namespace tavro::test
