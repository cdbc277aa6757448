/*
 * Sets up a server with a boss, who defines and fills tables through the tools, and Ana, a member
 * of team North with the same rights. A test then calls hide() or show_north() and looks through
 * ana() at what still comes back.
 */
#pragma once

#include <gmock/gmock.h>

#include "support/server_state.h"

namespace tavro::test {

// The value "omicron" is never for Ana.
struct CuriousAna : testing::Test, Server {
    const std::vector<std::string> rights = {"read", "write", "schema", "destructive"};

    CuriousAna() {
        person_set(store, "boss@example.com", rights, {});
        person_set(store, "ana@example.com", rights, {});
        join_team("North", "ana@example.com");
        boss("table_define", R"({"name":"people","primary_key":["id"],"columns":[{"name":"id","type":"integer"},
            {"name":"team"},{"name":"pay"}]})");
        boss("table_define", R"({"name":"vault","primary_key":["id"],"columns":[{"name":"id"},{"name":"pay"}]})");
        boss("sql_execute",
             R"({"sql":"INSERT INTO people(id,team,pay) VALUES(1,'north','omicron'),(2,'south','omicron') "})");
    }

    std::string ana(const std::string& tool, std::string_view arguments) {
        return told_to("ana@example.com", tool, arguments);
    }
    // A reply that does not begin with "{" fails the test but does not stop it.
    void boss(const std::string& tool, std::string_view arguments) {
        EXPECT_THAT(told_to("boss@example.com", tool, arguments), testing::StartsWith("{")) << tool << arguments;
    }

    void hide(const std::vector<std::string>& entries) { person_set(store, "ana@example.com", rights, entries); }
    // Of the two rows in people only id 1 is in the north, and pay is left out of the columns.
    void show_north() {
        policy("p", "team", "North", R"({"tables":{"people":{"rows":"team='north'","columns":{"id":"allow"}}}})");
    }
};

}  // namespace tavro::test
