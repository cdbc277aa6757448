// Reading the exchanges of a demonstration, and trying a request of one's own.

#include <fmt/format.h>

#include "base/text.h"
#include "hub/browser_calls.h"
#include "hub/sites.h"
#include "provider/call_rules.h"
#include "site_learning/shown_recording.h"
#include "site_learning/site_learn.h"

namespace tavro {

namespace {

constexpr std::int64_t kMostLines = 100;
constexpr std::size_t kLongestTriedBody = 6000;

// `count` would cut the number to 63 bits, and the refusal names it.
std::uint64_t index_in(JsonView arguments) {
    return arguments.maybe_count("index") ? arguments.json("index").get<std::uint64_t>() : UINT64_MAX;
}

net::Url address_to_try(const LearnSession& session, std::string_view method, std::string_view text, const Json& body,
                        net::LocalAddresses local) {
    if (session.phase == LearnPhase::cancelled) throw Error("the demonstration was cancelled");
    if (session.phase != LearnPhase::done)
        throw Error("the person is still demonstrating: you may try requests after phase=done");
    auto url = site_address(text, local);
    if (site_of_host(url) != session.site)
        throw Error(fmt::format("url: only {} (the learned site) can be tried", session.site));
    if (method != "GET" && method != "POST") throw Error("method: GET, or POST on a read path");
    // The browser sends a text as it stands.
    const auto sent = body.is_string() ? parse_json(body.text()).value_or(body) : body;
    if (!only_reads(method, url, sent))
        throw Error(fmt::format("{} {}: only reads are tried (path ending with search/query/list/filter/export…)",
                                method, url.path()));
    return url;
}

void learn_try_record(LearnSession& session, const std::string& endpoint, int status) {
    const auto name = endpoint.empty() ? fmt::format("try{}", session.tried.size() + 1) : endpoint;
    session.tried[name] = status;
}

Json shown_answer(const BrowserAnswer& answer, const VaultMask& mask) {
    const auto masked_or_null = [&](const Json& value) {
        return value.is_string() ? Json(mask.masked(text_or_empty(value))) : Json();
    };
    const auto body = mask.masked(answer.body);
    const auto shown = first_chars(body, kLongestTriedBody);
    return {{"status", answer.status},
            {"content_type", masked_or_null(answer.content_type)},
            {"final_url", masked_or_null(answer.final_url)},
            {"bytes", answer.body.size()},
            {"body", shown},
            {"truncated", shown.size() < body.size()},
            {"classified", answer.classified()}};
}

}  // namespace

Json site_learn_calls(BrowserHub& hub, const std::string& person, const std::string& id, JsonView arguments) {
    const auto session = hub.learn_sessions.learn_session_get(person, id);
    const ShownRecording shown(session);
    const ExchangeFilter filter{lower(arguments.text("contains")), arguments.text("kind"), arguments.flag("all")};
    const auto offset = arguments.count("offset"), limit = arguments.count("limit", 0, kMostLines);
    std::int64_t total = 0, more = 0;
    Json lines = Json::array();
    for (std::size_t index = 0; index < session.recording.exchanges.size(); ++index) {
        if (!shown.exchange_filter(index, filter) || total++ < offset) continue;
        if (std::ssize(lines) < limit) {
            lines.push_back(shown.exchange_line(index));
        } else {
            ++more;
        }
    }
    return {{"session", id}, {"total", total}, {"exchanges", std::move(lines)}, {"more", more}};
}

Json site_learn_call(BrowserHub& hub, const std::string& person, const std::string& id, JsonView arguments) {
    const auto session = hub.learn_sessions.learn_session_get(person, id);
    const auto index = index_in(arguments);
    if (index >= session.recording.exchanges.size()) throw Error(fmt::format("no exchange #{}", index));
    return ShownRecording(session).exchange_in_full(index);
}

Json site_learn_try(BrowserHub& hub, const std::string& person, const std::string& id, JsonView arguments,
                    const std::stop_token& cancel) {
    auto& sessions = hub.learn_sessions;
    // The vault is read after the call, during which the companion may have added to it.
    const auto current_mask = [&] { return VaultMask(*sessions.learn_session_get(person, id).vault); };
    const auto method = upper(arguments.text("method"));
    const BrowserRequest request{
        .method = method,
        .url = address_to_try(sessions.learn_session_get(person, id), method, arguments.text("url"),
                              arguments.json("body"), hub.limits.local_addresses),
        .headers = arguments.json("headers"),
        .body = arguments.json("body"),
        .in_tab = true,
        .mask = [&](std::string_view error) { return current_mask().masked(error); }};
    const auto answer = browser_fetch(hub, person, request, cancel);
    sessions.change(person, id,
                    [&](LearnSession& live) { learn_try_record(live, arguments.text("endpoint"), answer.status); });
    return shown_answer(answer, current_mask());
}

}  // namespace tavro
