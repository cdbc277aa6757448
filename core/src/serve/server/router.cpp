#include "server/router.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "net/answers.h"

namespace tavro {

namespace {

bool is_parameter(std::string_view segment) { return segment.starts_with('{'); }

bool takes(const Route& route, std::string_view method) {
    if (route.methods == "*") return true;
    const auto methods = split(route.methods, ' ');
    return std::ranges::any_of(methods,
                               [&](const auto& own) { return own == method || (own == "GET" && method == "HEAD"); });
}

net::Plan answer_plan(net::Response response) {
    return {.body_limit = 0, .in_place = true, .handle = [response = std::move(response)](const net::Request&) {
                return response;
            }};
}

}  // namespace

Router::Router(ServerState& server, std::vector<Route> routes) : frame_(server), routes_(std::move(routes)) {
    for (const auto& route : routes_) {
        check_reach(route);
        std::vector<std::string_view> segments;
        for (std::string_view rest = route.path.substr(1);;) {
            const auto end = rest.find('/');
            segments.push_back(rest.substr(0, end));
            if (end == rest.npos) break;
            rest.remove_prefix(end + 1);
        }
        const auto same = std::ranges::find(paths_, segments, &Path::segments);
        if (same == paths_.end()) {
            paths_.push_back({std::move(segments), {&route}});
        } else {
            same->routes.push_back(&route);
        }
    }
    // The first match is then the one with the earliest literal segment.
    std::ranges::stable_sort(paths_, [](const Path& a, const Path& b) {
        return std::ranges::lexicographical_compare(a.segments, b.segments, {}, is_parameter, is_parameter);
    });
}

const Router::Path* Router::find(const std::vector<std::string>& segments) const {
    const auto fits = [](std::string_view own, const std::string& given) {
        return is_parameter(own) ? !given.empty() : own == given;
    };
    const auto found = std::ranges::find_if(
        paths_, [&](const Path& path) { return std::ranges::equal(path.segments, segments, fits); });
    return found == paths_.end() ? nullptr : &*found;
}

net::Plan Router::plan(const net::Request& head) {
    if (!head.path.starts_with('/')) return answer_plan(net::status_only(404));
    auto segments = split(std::string_view(head.path).substr(1), '/');
    const auto* path = find(segments);
    if (!path) return answer_plan(net::status_only(404));
    const auto route = std::ranges::find_if(path->routes, [&](const Route* own) { return takes(*own, head.method); });
    if (route == path->routes.end()) {
        std::vector<std::string> allowed;
        for (const auto* own : path->routes) {
            for (auto& method : split(own->methods, ' ')) {
                allowed.push_back(method);
                if (method == "GET") allowed.push_back("HEAD");
            }
        }
        auto answer = net::status_only(405);
        answer.headers.add("allow", join(allowed, ", "));
        return answer_plan(std::move(answer));
    }

    std::vector<std::string> parameters;
    for (std::size_t i = 0; i < segments.size(); ++i) {
        const auto own = path->segments[i];
        if (!is_parameter(own)) continue;
        const auto name = own.substr(1, own.find_first_of(":}") - 1);
        auto text = net::percent_decode(segments[i]);
        if (!text) return answer_plan(net::plain_text(400, fmt::format("Invalid URL: Invalid UTF-8 in `{}`", name)));
        if (own.ends_with(":integer}") && !parse_integer(*text))
            return answer_plan(net::plain_text(400, fmt::format("Invalid URL: `{}` is not an integer", name)));
        parameters.push_back(std::move(*text));
    }
    return frame_.plan(**route, std::move(parameters), head);
}

}  // namespace tavro
