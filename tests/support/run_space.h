#pragma once

#include <gmock/gmock.h>

#include "connections/secrets.h"
#include "support/connector_spec.h"
#include "support/peer.h"
#include "support/server_state.h"

namespace tavro::test {

// A server's state with a provider on loopback, and an agent who defines and runs the stream `crm.items`.
struct RunSpace : testing::Test, Server {
    static constexpr const char* kToken = "token-of-the-crm";
    // Emits page after page of `/items` until one is empty.
    static constexpr const char* kPages = R"js(
        for (let page = 1; ; page++) {
            const answer = ctx.http.get('/items', {page, since: ctx.cursor});
            if (answer.status !== 200) throw new Error(answer.error || 'HTTP ' + answer.status);
            if (answer.json.length === 0) return;
            ctx.emit(answer.json);
        })js";

    Peer provider;

    RunSpace() : Server(peer_settings()) {
        settings.default_rights = {"read", "write", "schema", "destructive"};
        settings.public_base_url = "https://tavro.example";
    }

    static Json json(std::string_view text) { return parse_json(text).value(); }

    // `body` is that of the function `run`. The changes are merged into the stream's entry and the specification.
    void define(const std::string& body, const char* stream_changes = "{}", const char* spec_changes = "{}") {
        Json stream = stream_spec("items", R"({"mapping":{"size":"size"},"types":{"size":"integer"}})");
        stream["code"] = "function run(ctx) { " + body + " }";
        Json spec = connector_spec(provider.url(),
                                   R"({"auth":{"kind":"bearer","secret":"token"},"secrets":[{"name":"token"}]})");
        spec["streams"][0] = changed(stream, stream_changes);
        const auto answer = call("connector_define", {{"name", "crm"}, {"spec", changed(spec, spec_changes)}});
        ASSERT_TRUE(answer.is_object()) << answer;
    }

    void connect(const std::string& connection = "default") {
        with_writer(state.registry.workspace(workspace), "admin", [&](db::Connection& db) {
            connection_secrets_merge(db, "crm", connection, {{"token", kToken}});
        });
    }

    // Defined, connected and with a clean dry run. The script does nothing in dry runs.
    void prepare(const std::string& body, const char* stream_changes = "{}") {
        define("if (ctx.dryRun) return; " + body, stream_changes);
        connect();
        ASSERT_EQ(member(dry_run(), "status"), "ok");
    }

    // The pages of `/items`, as a JSON list of lists.
    void serve(std::string_view pages) {
        provider.on("/items", [pages = json(pages)](const KeptRequest& request) {
            const auto page = std::stoul(request.parameter("page"));
            std::size_t total = 0;
            for (const auto& records : pages) total += records.size();
            return Reply::json(page <= pages.size() ? pages[page - 1] : Json::array())
                .header("x-total-count", std::to_string(total));
        });
    }

    Json call_on_stream(const std::string& tool, Json arguments = Json::object()) {
        arguments.update({{"connector", "crm"}, {"stream", "items"}});
        return call(tool, arguments);
    }
    Json dry_run() { return call_on_stream("connector_run", {{"connection", "default"}}); }
    Json run(Json arguments = Json::object()) {
        arguments["dry_run"] = false;
        return call_on_stream("connector_run", std::move(arguments));
    }

    // Starts a real run and does not wait for it. Gives the arguments that name its job.
    Json start_run(Json arguments = Json::object()) {
        const auto usual_wait = std::exchange(settings.connectors.job_wait, std::chrono::seconds(0));
        const Json answer = run(std::move(arguments));
        settings.connectors.job_wait = usual_wait;
        return {{"job_id", answer.at("job_id")}};
    }
};

// The named members of an answer, as a JSON list.
inline std::string members(const Json& answer, std::initializer_list<const char*> names) {
    if (!answer.is_object()) return json_text(answer);
    Json values = Json::array();
    for (const char* name : names) values.push_back(member(answer, name));
    return json_text(values);
}

}  // namespace tavro::test
