/*
 * Checks how local writes to a synced table become outbox entries that wait for the provider, and
 * which writes are refused. A test prepares the table with `start()`, or step by step by defining
 * the stream, connecting, loading records and enabling writes. It then writes through `upsert` or
 * `sql` and compares the answer with the stored rows and the queued entries. `rows` and `entries`
 * put commas between columns and spaces between rows, so the expected texts depend on order.
 * Queued changes are sent by `tick()`, and a refusal arrives as plain text instead of an object.
 */
#include "support/computing_time.h"
#include "writeback_space.h"

namespace tavro::test {
namespace {

using WritebackCapturing = WritebackSpace;

TEST_F(WritebackCapturing, QueuesOneEntryForEachChangedRow) {
    start();
    // The record `a` comes at the positions 0 and 3. Its columns are merged, so size 2 from the
    // first and the null name from the second end up in one entry. `b` already has the name Bo and
    // gets no entry.
    auto answer =
        upsert(R"([{"id":"a","size":2},{"name":"Cy","open":false},{"id":"b","name":"Bo"},{"id":"a","name":null}])");
    // The placeholder ID of a new row differs from run to run, so it is read back here and built
    // into the expected answer below.
    const std::string pending = rows("SELECT _source_id FROM items WHERE name='Cy'");
    EXPECT_THAT(pending, testing::MatchesRegex("pending:[0-9a-f]{16}"));
    EXPECT_THAT(answer["next"].dump(), HasSubstr("the provider has not answered yet"));
    // The hint is prose and is only searched for a phrase; without it the rest can be compared
    // exactly.
    answer.erase("next");
    EXPECT_EQ(json_text(answer),
              R"({"table_rows":4,"rows_written":4,"pending":true,"repeated_keys":{"rows":1,"first":{"row":3,)"
              R"("key":{"id":"a"}},"kept":"the last value of each column"},"outbox_id":1,"row_key":"a","outbox":[)"
              R"({"outbox_id":1,"row_key":"a","op":"update"},{"outbox_id":2,"row_key":")" +
                  pending + R"(","op":"create"}]})");
    // An update carries the old and new value of the changed columns and the hash of the version
    // it was based on, while a create has only values. The untouched `open` is among the values of
    // the update, and the name that became null is not.
    EXPECT_EQ(entries("payload"),
              R"({"values":{"size":2,"open":1},"changes":{"size":{"old":1,"new":2},"name":{"old":"Ada","new":null}},)"
              R"("provider_id":"a","base":{"source_updated_at":null,"hash":")" +
                  row_a("_source_hash") + R"("}} {"values":{"name":"Cy","open":0}})");
    EXPECT_EQ(entries("requested_by, approved_by"), "ana@example.com,boss ana@example.com,boss");
    // In the order of insertion: `a` waits, `b` was written with what it already had and stays
    // synced, and the new row comes last.
    EXPECT_EQ(rows("SELECT _sync_state FROM items ORDER BY _rowid_"), "pending_update synced pending_create");

    // Values equal to the stored ones, or a key alone, count as written rows but queue nothing.
    EXPECT_EQ(json_text(upsert(R"([{"id":"b","name":"Bo"},{"id":"a"}])")),
              R"({"table_rows":2,"rows_written":2,"pending":false})");
    // The same holds for SQL: three rows are affected, none has a new value, and the answer names
    // no outbox entry.
    EXPECT_EQ(json_text(sql("UPDATE items SET name=name")), R"({"rows_affected":3})");
}

TEST_F(WritebackCapturing, ARefusedWriteChangesNothing) {
    start(json(R"({"mapping":{"price":"price"},"types":{"price":"real"},
                   "write":{"columns":["name","size","price"]}})"));
    const auto before = rows("SELECT * FROM items");
    // Row 0 is a valid change of `a` in these calls, so a refusal of row 1 must also take back row
    // 0. The comparison with `before` at the end would show a half-applied call.
    for (const auto& [row, refusal] : std::vector<std::pair<std::string, std::string>>{
             {R"({"_sync_state":"synced"})", "row 1: column '_sync_state': maintained by Tavro, it cannot be written"},
             {R"({"colour":1})", "row 1: column 'colour' unknown or not in your rights in items"},
             {R"({"id":null,"name":"x"})", "row 1: no record with that ID in items: leave the ID out to create one"},
             {R"({"id":"b","size":"big"})", "row 1: column 'size' takes a whole number, not 'big'"},
             {R"({"id":"b","open":true})",
              "column 'open' cannot be written back to crm.items (writable: name, size, price)"}})
        EXPECT_THAT(upsert(R"([{"id":"a","name":"x"},)" + row + "]").get<std::string>(), StartsWith(refusal));
    // In SQLite 1e400 overflows to infinity, which JSON has no number for, and the bytes 61 ff are
    // not valid UTF-8. In the INSERT of two IDs the NULL is acceptable, and the 'z' after it makes
    // the whole statement fail.
    for (const auto& [statement, refusal] : std::vector<std::pair<std::string, std::string>>{
             {"UPDATE items SET id='z' WHERE id='b'", "it is assigned by the provider, you cannot change it"},
             {"INSERT INTO items(id) VALUES(NULL),('z')", "it is assigned by the provider, you cannot set it"},
             {"INSERT INTO items(_source_id) VALUES('z')", "a new record gets its ID from the provider"},
             {"INSERT INTO items(_connection) VALUES('eu')",
              "connection 'eu' unknown for crm: name one as `_connection`: default"},
             {"UPDATE items SET _source_hash='x'", "'_source_hash' is a system column"},
             {"UPDATE items SET price=1e400", "column 'price': the value cannot be written back to crm.items"},
             {"INSERT INTO items(price) VALUES(-1e400)", "column 'price': the value cannot be written back"},
             {"UPDATE items SET name=CAST(x'61ff' AS TEXT)", "column 'name': the value cannot be written back"},
             {"DELETE FROM items", "would not delete the record at the provider"}})
        EXPECT_THAT(sql(statement).dump(), HasSubstr(refusal));
    // One below and one above the permitted range: 0 and 201 rows.
    for (const auto& given : {Json::array(), Json(std::vector<Json>(201, Json::object()))})
        EXPECT_THAT(upsert(given.dump()).dump(), HasSubstr("1 to 200 rows per call"));
    EXPECT_THAT(
        call("table_upsert", json(R"({"table":"items","key_columns":["name"],"rows":[{}]})")).get<std::string>(),
        StartsWith(R"(on items, key_columns is the provider's key: ["id"])"));
    EXPECT_EQ(rows("SELECT * FROM items"), before);
    EXPECT_EQ(entries(), "");
}

// A row has at most one waiting entry here: later changes are folded into it, and cancelling it
// goes back to the state before the first of them.
TEST_F(WritebackCapturing, LaterChangesJoinTheWaitingEntryAndACancelUndoesAll) {
    start();
    const auto before = rows("SELECT name, size, open, _sync_state FROM items");
    // Both rows name `b`, so a single entry with the size 6 results.
    upsert(R"([{"id":"b","size":5},{"id":"b","size":6}])");
    const auto first_key = entries("idempotency_key");
    EXPECT_EQ(sql("UPDATE items SET size=7, name='Bob' WHERE id='b'")["outbox_id"], 1);
    // `old` stays what it was before the first change (null, not 6), while `new` follows the
    // latest write. A cancel depends on that.
    EXPECT_EQ(entries("payload -> 'changes'"), R"({"size":{"old":null,"new":7},"name":{"old":"Bo","new":"Bob"}})");
    // The content to send has changed, so it needs a new key; under the old one a provider could
    // take it for a repetition.
    EXPECT_NE(entries("idempotency_key"), first_key);

    const auto created = upsert(R"([{"name":"Cy"}])");
    // A change to a row that is still waiting to be created goes into the values of its create
    // entry and does not become an update.
    EXPECT_EQ(sql("UPDATE items SET size=3 WHERE name='Cy'")["outbox"], created["outbox"]);
    EXPECT_EQ(rows("SELECT payload FROM _tavro_outbox WHERE id=2"), R"({"values":{"name":"Cy","size":3}})");

    // Cancelling an update puts the old values back, whereas cancelling a create removes the row,
    // as there is no earlier state to return to.
    EXPECT_EQ(on_entry("outbox_cancel", 1)["row"], "previous values restored");
    EXPECT_EQ(on_entry("outbox_cancel", 2)["row"], "removed (it was never created at the provider)");
    EXPECT_EQ(on_entry("outbox_cancel", 2), "entry 2 is 'cancelled': only a waiting or failed entry is cancelled");
    EXPECT_EQ(rows("SELECT name, size, open, _sync_state FROM items"), before);
    // Cancelled entries must not be sent, even though a sending round follows.
    tick();
    EXPECT_TRUE(provider.requests().empty());
    EXPECT_EQ(entries("error"), "cancelled by ana@example.com cancelled by ana@example.com");
}

TEST_F(WritebackCapturing, RowsBelongToConnections) {
    define_stream();
    connect("eu");
    load(kRecords, "eu");
    enable();
    // With `eu` as the only connection, a new row belongs to it without naming it.
    upsert(R"([{"name":"Cy"}])");
    EXPECT_EQ(rows("SELECT _connection FROM items WHERE name='Cy'"), "eu");

    connect("us");
    load(kRecords, "us");
    // With two connections there is no obvious owner any more. A new row must name one, and an
    // existing ID must do so if both have it.
    EXPECT_EQ(upsert(R"([{"name":"Di"}])"), "connection 'default' unknown for crm: name one as `_connection`: eu, us");
    EXPECT_EQ(upsert(R"([{"id":"a","size":2}])"),
              "row 0: that ID exists in several connections: add `_connection` to the row to choose one");
    EXPECT_THAT(upsert(R"([{"id":"a","_connection":"uk","size":2}])").dump(), HasSubstr("no record with that ID"));
    sql("UPDATE items SET size=2 WHERE id='a' AND _connection='us'");
    // The connection is the second part of the row key, also for the row that is only being
    // created.
    EXPECT_EQ(entries("connection, row_key ->> 1"), "eu,eu us,us");
    // Both rows have the ID `a`; only the one that the WHERE clause picked is waiting.
    EXPECT_EQ(row_a("_connection, _sync_state"), "eu,synced us,pending_update");

    // The policy lists the columns without `_connection`, and still the caller can use it to
    // address a row or to place a new one.
    policies_of_teams({R"({"tables":{"items":{"columns":{"id":"allow","name":"allow","size":"allow"}}}})"});
    const auto answer = upsert(R"([{"id":"a","_connection":"eu","size":3},{"name":"Di","_connection":"us"}])");
    EXPECT_EQ(member(answer, "pending"), true) << answer;
    EXPECT_EQ(entries("connection, op"), "eu,create us,update eu,update us,create");
}

TEST_F(WritebackCapturing, FindsRowsByAKeyOfSeveralColumns) {
    define_stream(json(R"({"key_columns":["id","size"]})"));
    connect();
    load(R"([{"id":"a","size":1},{"id":"a","size":2}])");
    enable();
    // Half a key could match both loaded rows, so it is refused instead of being used as a filter.
    EXPECT_EQ(upsert(R"([{"id":"a","name":"x"}])"), R"(row 0: give every key column (["id", "size"]) or none)");
    // The row key follows the order of the key columns in the stream, not the order in which the
    // row gives them.
    EXPECT_EQ(upsert(R"([{"size":2,"name":"x","id":"a"}])")["row_key"], R"(["a",2])");
}

TEST_F(WritebackCapturing, FindsRowsByTheKeyThatTheTableShows) {
    define_stream(json(R"({"key_columns":["id","name"]})"));
    connect();
    load(R"([{"id":1,"name":"x"},{"id":2,"name":"x"},{"id":"3","name":"x"}])");
    enable();
    // The column shows all three IDs as text, although the provider sent two of them as numbers.
    // The row key keeps the provider's type, so a caller who copies what the table shows must be
    // matched to it.
    EXPECT_EQ(rows("SELECT id, typeof(id) FROM items"), "1,text 2,text 3,text");
    // The counter gives every call a different size; a repeated value would be no change and the
    // answer would have no row key.
    int size = 0;
    for (const auto& [id, row_key] :
         {std::pair(R"("2")", R"([2,"x"])"), {"2", R"([2,"x"])"}, {R"("3")", R"(["3","x"])"}}) {
        const auto answer = upsert(fmt::format(R"([{{"id":{},"name":"x","size":{}}}])", id, ++size));
        EXPECT_EQ(member(answer, "row_key"), row_key) << answer;
    }
    // The match is on the text that the table shows, not on the numeric value: "02" is not 2.
    EXPECT_THAT(upsert(R"([{"id":"02","name":"x"}])").dump(), HasSubstr("no record with that ID"));
    // Three calls make two entries, because the first two both meant the record 2 and were joined.
    EXPECT_EQ(entries("op"), "update update");
}

// The key is written otherwise in the IDs (`true`) than in the column (1).
TEST_F(WritebackCapturing, ReadsALargeTableOnceForAllRowsOfACall) {
    define_stream(json(R"({"key_columns":["id","open"]})"));
    connect();
    load(R"([{"id":1,"open":true}])");
    enable();
    // Together with the loaded row this makes 60000 rows. They are inserted directly with their
    // IDs, which a caller could not set.
    execute(
        "WITH RECURSIVE n(i) AS (SELECT 2 UNION ALL SELECT i+1 FROM n WHERE i<60000) "
        "INSERT INTO items(id,open,_source_id) SELECT i, 1, '[' || i || ',true]' FROM n");
    // The 200 rows are the most that a call accepts. The two measurements use separate ranges,
    // 20000 to 20199 and 40000 to 40199, so the second finds no rows that are already waiting.
    const auto time_with = [&](const Json& open, int first) {
        Json changes = Json::array();
        for (int i = 0; i < 200; ++i) changes.push_back({{"id", first + i}, {"open", open}, {"size", 7}});
        return computing_time([&] {
            const auto answer = upsert(json_text(changes));
            EXPECT_EQ(member(answer, "outbox").size(), 200U) << answer;
        });
    };
    const auto by_id = time_with(true, 20000);
    // The bound is relative to a call on the same machine and so does not depend on its speed.
    // Reading the table again for each of the 200 rows would make the second call far slower.
    EXPECT_LT(time_with(1, 40000), 5 * by_id);
}

// The history names the rows of such a table by its old key, and `_source_id` has no default there.
TEST_F(WritebackCapturing, WorksOnATableSealedByHand) {
    call("table_define", json(R"({"name":"items","columns":[{"name":"code"},{"name":"name"}]})"));
    call("sql_execute", {{"sql", "INSERT INTO items(code,name) VALUES('a','Ada')"}});
    // The table was made by hand without an `id` column. The mapping drops that column and fills
    // `code` from the provider's ID, so sealing can tie the existing row to its record.
    define_stream(json(R"({"key_columns":["code"],"mapping":{"id":null,"code":"id"}})"));
    connect();
    ASSERT_EQ(member(call("table_seal", {{"table", "items"}}), "sealed"), true);
    enable();
    EXPECT_EQ(sql("UPDATE items SET name='Eva'")["row_key"], "a");
    EXPECT_THAT(sql("INSERT INTO items(name) VALUES('Cy')")["row_key"].dump(), HasSubstr("pending:"));
    provider.on("/items/a", Reply::json({{"id", "a"}}));
    provider.on("/new", Reply::json({{"id", "c"}}));
    // The create must replace the placeholder in both places, `_source_id` and the mapped `code`,
    // with the ID `c` from the provider's answer.
    tick();
    EXPECT_EQ(rows("SELECT _source_id, code, name, _sync_state FROM items"), "a,a,Eva,synced c,c,Cy,synced");
}

TEST_F(WritebackCapturing, KeepsToAnAccessPolicy) {
    start(json(R"({"mapping":{"note":"note"},"write":{"columns":["name","size","open"]}})"));
    execute("INSERT INTO _tavro_team_members(team,email) VALUES('North','ana@example.com')");
    policy(R"({"tables":{"items":{"rows":"id='a'",
        "columns":{"id":"allow","name":{"mask":"initial"},"open":"allow","note":"allow"}}}})",
           "team", "North");
    // A row outside the policy gets the same answer as one that does not exist, so the refusal
    // does not reveal that `b` is there.
    EXPECT_EQ(upsert(R"([{"id":"b","open":true}])"),
              "row 0: no record with that ID in items: leave the ID out to create one");
    // "A." is the masked form of Ada. Writing it back would replace the stored name with its mask.
    EXPECT_THAT(upsert(R"([{"id":"a","name":"A.","open":false}])").dump(), HasSubstr("holds what you were shown"));
    // The writable columns are those that both the stream and the policy allow: `size` falls out
    // through the policy and `note` through the stream.
    EXPECT_EQ(upsert(R"([{"id":"a","note":"x"}])"),
              "column 'note' cannot be written back to crm.items (writable: name, open)");
    EXPECT_THAT(sql("INSERT INTO items(size) VALUES(1)").dump(), HasSubstr("insert rows with `table_upsert`"));
    EXPECT_EQ(entries(), "");
    EXPECT_EQ(upsert(R"([{"id":"a","open":false}])")["row_key"], "a");

    // With a masked key no row can be addressed by ID, so upserts are closed. SQL still works, but
    // neither its answer nor the list may name the key of the changed row.
    policy(R"({"tables":{"items":{"columns":{"id":{"mask":"initial"}}}}})");
    EXPECT_EQ(upsert(R"([{"name":"x"}])"), "table 'items' unknown for you");
    EXPECT_EQ(json_text(sql("UPDATE items SET size=9 WHERE name='Bo'")["outbox"]),
              R"([{"outbox_id":2,"row_key":null,"op":"update"}])");
    EXPECT_EQ(call("outbox_list")["entries"][0]["row"], nullptr);

    // One team sees the key of `a` and the other only the masked key of `b`. The newest entry
    // concerns `b`, so the clear view of `a` must not carry over to it.
    policies_of_teams({R"({"tables":{"items":{"rows":"id='a'","columns":{"id":"allow"}}}})",
                       R"({"tables":{"items":{"rows":"id='b'","columns":{"id":{"mask":"initial"}}}}})"});
    EXPECT_EQ(call("outbox_list")["entries"][0]["row"], nullptr);

    // This row condition reads `items` itself, so a write to `size` could change which rows the
    // caller sees. Both ways of writing are refused.
    policies_of_teams({R"j({"tables":{"items":{"rows":"id IN (SELECT id FROM main.items WHERE size=1)",
                            "columns":{"id":"allow","size":"allow"}}}})j"});
    for (const auto& answer : {upsert(R"([{"id":"a","size":2}])"), sql("UPDATE items SET size=2")})
        EXPECT_THAT(answer.dump(), HasSubstr("'items' decides who sees what is kept from you"));
}

TEST_F(WritebackCapturing, DoesNotConfirmAGuessOfAMaskedValue) {
    start(json(R"({"write":{"columns":["size"]}})"));
    policy(R"({"tables":{"items":{"columns":{"name":{"mask":"initial"}}}}})");
    const auto guess = [&](const std::string& name, const std::string& more_rows = "") {
        return upsert(R"([{"id":"a","name":")" + name + "\"}" + more_rows + "]");
    };
    // Ada is the stored name and Eva is not. If the right one were dropped as unchanged, only the
    // wrong one would be refused for its column, and the difference would tell the name.
    EXPECT_EQ(guess("Ada"), guess("Eva"));

    // Which of two refusals comes first must not tell either.
    policies_of_teams({});
    define_stream(json(R"({"write":{"columns":["name"]}})"));
    enable();
    policy(R"({"tables":{"items":{"columns":{"name":{"mask":"initial"}}}}})");
    const std::string refused_rows = R"(,{"id":"b","size":9},{"id":"a","open":false})";
    EXPECT_EQ(guess("Ada", refused_rows), guess("Eva", refused_rows));
    // Where the caller may not see the column, an equal value is queued like a different one, with
    // the same old and new. Answering that nothing is pending would confirm the guess.
    EXPECT_EQ(guess("Ada")["pending"], true);
    EXPECT_EQ(entries("payload -> 'changes'"), R"({"name":{"old":"Ada","new":"Ada"}})");
}

TEST_F(WritebackCapturing, TakesNoShortenedTextInPlaceOfTheStoredOne) {
    const std::string whole(3000, 'n');
    define_stream();
    connect();
    load(json_text(Json::array({{{"id", "a"}, {"name", whole}, {"size", 1}}})));
    enable();
    // The query shortens the long name, and the caller hands that shortened text back together
    // with a real change of the size.
    const std::string shown = call("sql_query", {{"sql", "SELECT name FROM items"}})["rows"][0][0];
    EXPECT_THAT(upsert(json_text(Json::array({{{"id", "a"}, {"name", shown}, {"size", 2}}}))).dump(),
                HasSubstr("row 0: column 'name' holds only what answers show of the stored value"));
    // The refusal covers the whole row: neither the name is cut nor the size changed.
    EXPECT_EQ(row_a("length(name), size"), "3000,1");
    EXPECT_EQ(entries(), "");
}

}  // namespace
}  // namespace tavro::test
