#include "provider/single_call.h"

#include <fmt/format.h>

#include "base/text.h"
#include "definitions/whole_sight.h"
#include "provider/provider_call.h"
#include "sign_in/sessions.h"

namespace tavro {

namespace {

// In bytes for JSON, in characters for a text.
constexpr std::size_t kLongestShown = 20'000;

Json shown_answer(const ProviderAnswer& answer) {
    Json json = answer.json();
    if (json_text(json).size() > kLongestShown) json = nullptr;
    const bool as_text = json.is_null();
    const auto text = first_chars(answer.text, as_text ? kLongestShown : 0);
    return {{"status", answer.status},
            {"content_type", answer.content_type},
            {"json", std::move(json)},
            {"text", text},
            {"truncated", as_text && text.size() < answer.text.size()},
            {"note", "one call, not recorded as a run; nothing was written"}};
}

}  // namespace

Json connector_call(Providers& providers, const Caller& caller, const SingleCall& call, std::stop_token cancel) {
    require_right(caller.person, "read");
    auto snapshot = read_connection(caller.store, call.connector, call.connection);
    require_connector_whole(caller.sight(), snapshot.connector);
    // A session opens all of its site, while other sign-ins are made for what their connector reads.
    if (uses_session(snapshot.spec())) require_site_whole(caller, snapshot.spec().base_url.value_or(""));
    const auto context =
        connection_call_context(providers, caller.store, std::move(snapshot), caller.person.email, std::move(cancel));
    const auto method = upper(call.method);
    if (method != "GET" && method != "POST")
        throw Error("method: GET, or POST on a read path (…/search, /query, /list, /filter, /export)");
    const auto answer = provider_call(*context, method, call.path, call.query, json_text(call.body));
    record_audit_of_read(caller.store, caller.person.email, "connector_call", "ok",
                         fmt::format("{} {} {}", call.connector, method, first_chars(context->masked(call.path), 80)));
    return shown_answer(answer);
}

}  // namespace tavro
