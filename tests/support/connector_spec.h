#pragma once

#include <string>
#include <string_view>

#include "base/error.h"
#include "support/agent.h"
#include "support/json_changes.h"

// Small connectors for tests. `changes` is JSON text that is merged into the result: null removes a member.
namespace tavro::test {

// Public, and needs no look-up. It is reserved for documentation, so nothing may be sent to it.
inline constexpr const char* kNobodysAddress = "https://203.0.113.7";

inline Json changed(Json value, std::string_view changes) {
    merge(value, parse_json(changes).value());
    return value;
}

// Fills the table of its name with `id` (the key) and `name` from the list at GET /<name>.
inline Json stream_spec(const std::string& name, std::string_view changes = "{}") {
    return changed({{"name", name},
                    {"code", "function run(ctx) { ctx.emit(ctx.http.get('/" + name + "').json); }"},
                    {"target_table", name},
                    {"key_columns", {"id"}},
                    {"mapping", {{"id", "id"}, {"name", "name"}}}},
                   changes);
}

// Code that brings the records of GET /<name>, and ends in an error that quotes them when the first has the id "odd".
inline std::string code_that_quotes(const std::string& name) {
    return "function run(ctx) { const records = ctx.http.get('/" + name +
           "').json; if (records[0].id === 'odd') throw new Error(JSON.stringify(records)); ctx.emit(records); }";
}

// With the one stream "items" and no sign-in.
inline Json connector_spec(const std::string& base_url = kNobodysAddress, std::string_view changes = "{}") {
    return changed({{"base_url", base_url}, {"streams", Json::array({stream_spec("items")})}}, changes);
}

// Gives the answer of `connector_define` and throws its refusal. A loopback address needs TAVRO_ALLOW_LOCAL=1.
inline Json define_connector(Agent& agent, const std::string& name, const Json& spec) {
    auto answer = agent.call("connector_define", {{"name", name}, {"spec", spec}});
    if (answer.is_string()) throw Error(answer.get<std::string>());
    return answer;
}

}  // namespace tavro::test
