/*
 * Covers what happens to stored connections when one is removed, checked late or signed in for a
 * limited time, and how entered secrets are tidied. The fixture stores one connector with two
 * connections, and most tests change rows by SQL, call the code and read the tables or lists back.
 * Times are written into the rows, so no test has to wait.
 */
#include "connections/connection_changes.h"

#include <gmock/gmock.h>

#include "connections/connections.h"
#include "sign_in/oauth_states.h"
#include "support/space.h"

namespace tavro::test {
namespace {

struct ConnectionChanges : testing::Test {
    Space space;
    TokenCache tokens;

    ConnectionChanges() {
        // The codes are chosen as a trap: in a LIKE pattern the underscore stands for any
        // character, so a careless match for a_b would also hit axb.
        space.execute(R"sql(INSERT INTO _tavro_connectors(name,version,spec) VALUES('crm',1,'{"auth":{"kind":"none"}}');
            INSERT INTO _tavro_connector_secrets VALUES('crm','axb','{}'), ('crm','a_b','{}'))sql");
    }
};

TEST_F(ConnectionChanges, ARemovalTakesOnlyWhatBelongsToTheConnection) {
    // Near misses surround the rows to be removed. "s" names no connection, "s@axb" differs by one
    // character, and "t@a_b" has the right code but belongs to the source x.
    space.execute(R"sql(
        INSERT INTO _tavro_watermarks(source,name) VALUES('crm','s'), ('crm','s@a_b'), ('crm','s@axb'), ('x','t@a_b');
        INSERT INTO _tavro_connector_state(connector,stream,connection) VALUES('crm','s','a_b'), ('crm','s','axb');
        INSERT INTO _tavro_connector_schedule(connector,stream,connections)
            VALUES('crm','all',NULL), ('crm','both','["a_b","axb"]'), ('crm','one','["a_b"]'))sql");
    connection_remove(tokens, Caller::administrator(space), "crm", "a_b");
    EXPECT_EQ(space.rows("SELECT group_concat(name ORDER BY name) FROM _tavro_watermarks"), "s,s@axb,t@a_b");
    EXPECT_EQ(space.rows("SELECT group_concat(connection) FROM _tavro_connector_state"), "axb");
    // NULL stands for all connections and stays as it is. The schedule that named only a_b must
    // become an empty list and not NULL, or it would start to run for every connection.
    EXPECT_EQ(
        space.rows("SELECT group_concat(coalesce(connections,'all') ORDER BY stream) FROM _tavro_connector_schedule"),
        R"(all,["axb"],[])");
    // The only connection left is the default afterwards.
    EXPECT_EQ(space.rows("SELECT connection FROM _tavro_connections WHERE is_default"), "axb");
}

TEST_F(ConnectionChanges, ALateCheckBringsNoRemovedConnectionBack) {
    // Read before the removal, as by a check that is still running when the connection goes.
    // Recording its result must not create the row again.
    const auto checked = read_connection(space.store, "crm", "axb");
    connection_remove(tokens, Caller::administrator(space), "crm", "axb");
    record_connection_check(space, checked, CheckOutcome::accepted, "accepted");
    EXPECT_EQ(connection_codes(*store_reader(space), "crm"), std::vector<std::string>{"a_b"});
}

TEST_F(ConnectionChanges, AnExpiredStateServesNobody) {
    with_writer(space, "system", [&](db::Connection& db) {
        const auto state = save_oauth_state(db, "my.shop", {"crm", "axb"});
        EXPECT_EQ(oauth_state_workspace(state), "my.shop");
        // Moves the end back by one second more than ten minutes, so a state with a life of up to
        // ten minutes has expired.
        db.run("UPDATE _tavro_oauth_states SET expires_at=datetime(expires_at, '-601 seconds')");
        EXPECT_FALSE(take_oauth_state(db, state));
    });
}

TEST_F(ConnectionChanges, ASignInThatHasEndedAsksForANewOne) {
    // Gives axb an end in the past and a_b one far ahead, so the single message below also proves
    // that a distant end is not reported.
    space.execute(R"sql(UPDATE _tavro_connector_secrets SET
        vals=json_object('__access_token', 'a', '__access_end', iif(connection='axb', '2020-01-31 09:30', '2999-01-31 09:30')))sql");
    auto reader = store_reader(space);
    EXPECT_FALSE(holds_sign_in(connection_secrets(*reader, "crm", "axb")));
    EXPECT_TRUE(holds_sign_in(connection_secrets(*reader, "crm", "a_b")));
    EXPECT_THAT(ending_sign_ins(*reader),
                testing::ElementsAre(testing::HasSubstr("'axb' of 'crm' ended at 2020-01-31 09:30 UTC")));
}

TEST_F(ConnectionChanges, ASignInIsToldOfWhenItsEndIsNear) {
    // A stored __access_end_nears decides when it is present: 59 minutes before the end is still
    // quiet because that moment is 53 minutes off, while one that passed a minute ago is reported.
    // Without it, an end two days away is reported and one four days away is not.
    const std::pair<std::string, bool> cases[] = {
        {"'__access_end', datetime('now', '+59 minutes'), '__access_end_nears', datetime('now', '+53 minutes')", false},
        {"'__access_end', datetime('now', '+5 minutes'), '__access_end_nears', datetime('now', '-1 minutes')", true},
        {"'__access_end', datetime('now', '+2 days')", true},
        {"'__access_end', datetime('now', '+4 days')", false},
    };
    for (const auto& [stored, is_near] : cases) {
        space.execute("UPDATE _tavro_connector_secrets SET vals=json_object(" + stored + ") WHERE connection='axb'");
        // The other connection holds no end at all, so the count depends on axb alone.
        EXPECT_EQ(ending_sign_ins(*store_reader(space)).size(), is_near ? 1U : 0U) << stored;
    }
}

// Whoever copies a key from a web page often gets blanks around it, but a password may have some of its own.
TEST(EnteredSecrets, KeepTheOuterBlanksOfAPassword) {
    // One connector has both kinds of secret, so a single call shows the key losing its blanks and
    // the password keeping them.
    const auto spec = R"({"secrets":[{"name":"key"},{"name":"password"}],"auth":{"kind":"bearer","secret":"key"}})";
    const Connector connector{"crm", 1, {"crm", *parse_json(spec)}, ""};
    EXPECT_EQ(checked_secrets(connector, {{"key", " a "}, {"password", " b "}}),
              (ConnectorSecrets{{"key", "a"}, {"password", " b "}}));
}

}  // namespace
}  // namespace tavro::test
