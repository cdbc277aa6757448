#pragma once

#include "support/run_space.h"
#include "support/writeback_spec.h"
#include "writeback/enabling.h"
#include "writeback/outbox_tools.h"

namespace tavro::test {

using testing::HasSubstr;
using testing::StartsWith;

// The stream `crm.items` with write handlers. Nothing is sent until the test calls `tick`.
struct WritebackSpace : RunSpace {
    static constexpr const char* kRecords = R"([{"id":"a","name":"Ada","size":1,"open":true},{"id":"b","name":"Bo"}])";

    WritebackSpace() {
        settings.default_rights.push_back("push");
        settings.connectors.first_write_delay = std::chrono::seconds(0);
    }

    void define_stream(const Json& changes = Json::object(), std::string_view spec_changes = "{}") {
        Json spec = connector_spec(provider.url(),
                                   R"({"auth":{"kind":"bearer","secret":"token"},"secrets":[{"name":"token"}]})");
        spec["streams"][0] = writeback_stream_spec(changes);
        const auto answer = call("connector_define", {{"name", "crm"}, {"spec", changed(spec, spec_changes)}});
        ASSERT_TRUE(answer.is_object()) << answer;
    }

    Json request(const Json& sample = nullptr) {
        return call_on_stream("connector_write_request_enable", {{"sample", sample}});
    }
    // Gives the refusal, or "".
    std::string turn(bool on, std::optional<std::string> hash = {}) {
        return error_of([&] { writeback_set(Caller::administrator(store, "boss"), {{"crm", "items"}, on, hash}); });
    }
    void enable() {
        const auto answer = request();
        ASSERT_EQ(member(answer, "requested"), true) << answer;
        ASSERT_EQ(turn(true), "");
    }

    // A run that brings these records.
    void load(std::string_view records, const std::string& connection = "default") {
        provider.on("/items", Reply::json(json(records)));
        call_on_stream("connector_run", {{"connection", connection}});
        const auto answer = run({{"connection", connection}});
        ASSERT_EQ(members(answer, {"status", "rejected"}), R"(["ok",0])") << answer;
        provider.forget_requests();
    }

    static Reply record(std::string_view text) { return Reply::json(json(text)); }
    // An answer that takes the changes, and shows nothing else of the record.
    static Reply take_changes(const KeptRequest& request) {
        Json record = {{"id", request.json().at("id")}};
        record.update(request.json().at("changes"));
        return Reply::json(record);
    }

    // Defined, filled with kRecords and enabled.
    void start(const Json& changes = Json::object()) {
        define_stream(changes);
        connect();
        load(kRecords);
        enable();
    }

    Json upsert(std::string_view rows) {
        return call("table_upsert", {{"table", "items"}, {"key_columns", {"id"}}, {"rows", json(rows)}});
    }
    Json sql(const std::string& text) { return call("sql_execute", {{"sql", text}}); }
    Json on_entry(const std::string& tool, int id) { return call(tool, {{"outbox_id", id}}); }
    // Gives the answer's text or the refusal.
    std::string resolve(int id, std::string_view action) {
        std::string answer;
        const auto refusal =
            error_of([&] { answer = json_text(outbox_resolve(Caller::administrator(store, "boss"), id, action)); });
        return answer + refusal;
    }

    void tick() { send_changes(); }
    std::string entries(const std::string& columns = "status") {
        return rows("SELECT " + columns + " FROM _tavro_outbox ORDER BY id");
    }
    std::string row_a(const std::string& columns) { return rows("SELECT " + columns + " FROM items WHERE id='a'"); }

    // Takes the place of the policy before. That of the client binds every caller.
    void policy(const char* spec, const char* kind = "client", const char* principal = "unknown") {
        drop_policies();
        Server::policy("p", kind, principal, spec);
    }
    // Takes the place of the policies before. The caller is a member of each team.
    void policies_of_teams(std::initializer_list<const char*> specs) {
        drop_policies();
        execute("DELETE FROM _tavro_team_members");
        std::string team;
        for (const char* spec : specs) {
            team += 't';
            join_team(team, caller);
            Server::policy(team, "team", team, spec);
        }
    }
    void drop_policies() { execute("DELETE FROM _tavro_policies; DELETE FROM _tavro_policy_versions"); }
    void become(const std::string& email, const std::vector<std::string>& rights,
                const std::vector<std::string>& hidden = {}) {
        person_set(store, email, rights, hidden);
        caller = email;
    }
};

}  // namespace tavro::test
