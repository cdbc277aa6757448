/*
 * Checks what happens when a record changes at the provider while a local change to it waits, is
 * being sent or has just been sent. The provider's version arrives either through `load` or a run,
 * or through the stream's fetch code just before `tick()` sends. It is compared with the version
 * the change was based on: changes to different columns are merged, and two different changes to
 * the same column stop the entry as a conflict. A person then settles it with `resolve`, or the
 * entry is cancelled. Further tests cover older copies, writes with an uncertain outcome, and how
 * much of this a caller with restricted sight may learn.
 */
#include <fmt/format.h>

#include <future>

#include "support/eventually.h"
#include "writeback/status.h"
#include "writeback_space.h"

namespace tavro::test {
namespace {

// Against the loaded record this changes `name`, which the local change leaves alone, and `size`,
// which it changes too; only the size is in dispute.
constexpr const char* kTheirs = R"({"id":"a","name":"Ada B.","size":7,"open":true})";

// The row `a` waits with the size 2, and a colleague has changed size and name of its record.
struct WritebackConflict : WritebackSpace {
    // The fetch code has to be in the stream before `start`, and the upsert has to come before
    // their version is known. No conflict exists yet on return: a `tick()` or a `load_theirs()`
    // must find it.
    void change_on_both_sides(Json stream = Json::object()) {
        stream["write"]["fetch"] = fetch_code();
        start(stream);
        upsert(R"([{"id":"a","size":2}])");
        provider.on("/current/a", Reply::json(json(kTheirs)));
        provider.on("/items/a", take_changes);
    }
    Json shown_to_a_person() { return writeback_overview({store, full_person()})["outbox"][0]; }
    void load_theirs(const std::string& connection = "default") { load(std::string("[") + kTheirs + "]", connection); }
    // The loops below expect the same count in every round, so it is not a sum over all the sends
    // of a test.
    std::size_t updates() { return provider.requests("/items/a").size(); }
};

TEST_F(WritebackConflict, StopsTheSendUntilAPersonKeepsTheirOwn) {
    change_on_both_sides();
    // The fetch before the send brings the size 7, while the change was based on 1. The entry
    // fails without any update request.
    tick();
    EXPECT_EQ(row_a("size, _sync_state, _sync_error"),
              "2,conflict,the provider changed this record since you last saw it");
    // The name differs as well but is not listed, since the entry does not change it.
    EXPECT_EQ(json_text(call("outbox_list")["entries"][0]["conflict"]["differences"]),
              R"([{"column":"size","yours":2,"provider":7}])");
    EXPECT_EQ(json_text(shown_to_a_person()["written"]), R"([{"column":"size","before":1,"yours":2,"theirs":7}])");
    // While the conflict is open the row takes no further change, and the caller's own retry is
    // refused too: the decision is left to a person.
    EXPECT_THAT(upsert(R"([{"id":"a","size":3}])").dump(), HasSubstr("this row of items is in conflict"));
    EXPECT_THAT(on_entry("outbox_retry", 1).dump(), HasSubstr("entry 1 is a conflict"));

    // Even a person's retry does not settle anything. It clears the error and queues the entry,
    // and the next fetch finds the same 7 and stops it again.
    EXPECT_EQ(resolve(1, "retry"), R"({"outbox_id":1,"status":"queued"})");
    EXPECT_EQ(entries("error"), "null");
    tick();
    EXPECT_EQ(row_a("_sync_state"), "conflict");
    EXPECT_EQ(updates(), 0U);

    // Now the size 7 counts as seen, so neither the load nor the fetch before the send raises it
    // again. Their name is merged in and the size 2 goes out.
    resolve(1, "keep_mine");
    load_theirs();
    tick();
    EXPECT_EQ(updates(), 1U);
    EXPECT_EQ(row_a("name, size, _sync_state"), "Ada B.,2,synced");
    EXPECT_EQ(resolve(1, "keep_mine"), "entry 1 is 'done': only a failed entry is retried");
}

TEST_F(WritebackConflict, IsFoundByARunAndSettledWithTheirVersion) {
    change_on_both_sides();
    // A run that brings the version the change was based on is no conflict.
    load(kRecords);
    EXPECT_EQ(row_a("size, _sync_state"), "2,pending_update");
    load_theirs();
    // Their name is not merged while the conflict is open; it waits for the decision.
    EXPECT_EQ(row_a("name, size, _sync_state"), "Ada,2,conflict");

    resolve(1, "take_theirs");
    // The cancelled entry keeps the text of the conflict and adds who ended it.
    EXPECT_THAT(entries("status, error"), testing::MatchesRegex("cancelled,conflict: .* [|] cancelled by boss"));
    // The hash is part of the comparison: the row must look exactly as if a run had written this
    // version, so that loading it again changes nothing.
    const auto taken = row_a("name, size, _sync_state, _source_hash");
    load_theirs();
    EXPECT_EQ(row_a("name, size, _sync_state, _source_hash"), taken);
}

// The runs may be incremental, and then no later one brings what they have read past.
TEST_F(WritebackConflict, NoWayOutOfItLosesWhatTheProviderHas) {
    change_on_both_sides();
    load_theirs();
    // A second version arrives during the conflict. The cancel must take this newest one, neither
    // the first one nor the values from before the change.
    load(R"([{"id":"a","name":"Ada C.","size":5,"open":true}])");
    EXPECT_EQ(on_entry("outbox_cancel", 1)["row"], "the provider's version taken over");
    EXPECT_EQ(row_a("name, size, _sync_state"), "Ada C.,5,synced");

    upsert(R"([{"id":"a","size":6}])");
    load_theirs();
    // Settling has to bring in the name that the conflict held back, as no further load follows:
    // Ada B. comes from their version and 6 from the caller.
    resolve(2, "keep_mine");
    EXPECT_FALSE(call("outbox_list")["entries"][0].contains("conflict"));
    tick();
    EXPECT_EQ(row_a("name, size, _sync_state"), "Ada B.,6,synced");

    upsert(R"([{"id":"a","size":7}])");
    load(R"([{"id":"a","name":"Ada D.","size":8}])");
    resolve(3, "keep_mine");
    // Keeping one's own and then cancelling must lead to the provider's 8, not to the 6 from
    // before the change.
    on_entry("outbox_cancel", 3);
    EXPECT_EQ(row_a("name, size, _sync_state"), "Ada D.,8,synced");
}

TEST_F(WritebackConflict, IsFoundByAnyConnectionInATableKeyedWithoutIt) {
    change_on_both_sides({{"connection_in_key", false}});
    connect("eu");
    // The connection is not part of the key, so the record that `eu` brings is the same row that
    // `default` loaded. The row stays with `default`.
    load_theirs("eu");
    EXPECT_EQ(row_a("_connection, _sync_state"), "default,conflict");
}

// The change of the size was made on {"id":"a","at":"2026-01-05T10:00:00Z","name":"Ada","size":1}.
TEST_F(WritebackConflict, IsOnlyWhereBothSidesChangedTheSameColumn) {
    define_stream({{"mapping", {{"at", "at"}}}, {"types", {{"at", "datetime"}}}, {"write", {{"fetch", fetch_code()}}}});
    connect();
    const std::string loaded = R"([{"id":"a","at":"2026-01-05T10:00:00Z","name":"Ada","size":1}])";
    load(loaded);
    enable();
    provider.on("/items/a", take_changes);
    // The first case is the loaded time in another notation: 11:00 at +0100 is 10:00 UTC. In the
    // third the provider already has the wanted size, and in the fourth it says nothing about the
    // size; both are sent. The size 7 is a conflict even with an unchanged or absent time.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"id":"a","at":"2026-01-05T11:00:00.000+0100","name":"Ada","size":1})", "done 1"},
        {R"({"id":"a","at":"2026-01-05T12:00:00Z","name":"Bo","size":1})", "done 1"},
        {R"({"id":"a","at":"2026-01-05T12:00:00Z","name":"Bo","size":2})", "done 1"},
        {R"({"id":"a","name":"Bo"})", "done 1"},
        {R"({"id":"a","at":"2026-01-05T10:00:00Z","name":"Ada","size":7})", "failed 0"},
        {R"({"id":"a","name":"Bo","size":7})", "failed 0"},
    };
    for (const auto& [current, outcome] : cases) {
        // Every case starts without entries and remembered versions, so that none is judged by
        // what an earlier one left behind.
        execute("DELETE FROM _tavro_outbox; DELETE FROM _tavro_versions; UPDATE items SET _sync_state='synced'");
        load(loaded);
        upsert(R"([{"id":"a","size":2}])");
        provider.on("/current/a", Reply::json(json(current)));
        tick();
        EXPECT_EQ(fmt::format("{} {}", entries(), updates()), outcome) << current;
    }
    resolve(std::stoi(entries("id")), "take_theirs");
    EXPECT_EQ(row_a("name, size, _sync_state"), "Bo,7,synced") << "what the fetch lacks is as it was before the change";
}

TEST_F(WritebackConflict, AWaitingRowTakesWhatColleaguesChangeElsewhere) {
    start();
    upsert(R"([{"id":"a","size":2}])");
    load(R"([{"id":"a","name":"Ada B.","size":1}])");
    // The size is as it was when the change was made, so only the name is new and is taken over.
    // `open` becomes null because the loaded record no longer has it.
    EXPECT_EQ(row_a("name, size, open, _sync_state"), "Ada B.,2,null,pending_update");
    provider.on("/items/a", take_changes);
    tick();
    EXPECT_EQ(json_text(provider.requests("/items/a").at(0).json()["row"]), R"({"name":"Ada B.","size":2})")
        << "a handler that sends the whole row must not undo their change";
    EXPECT_EQ(row_a("name, size, _sync_state"), "Ada B.,2,synced");
}

TEST_F(WritebackConflict, AnOlderCopyOfTheRecordDecidesNothing) {
    define_stream({{"mapping", {{"at", "at"}}}, {"updated_at", "at"}, {"write", {{"fetch", fetch_code()}}}});
    connect();
    // 11:00 at +01:00 is 10:00 UTC and thus five minutes before the 10:05 that is loaded first.
    // Compared as text it would seem the later one.
    const std::string older = R"({"id":"a","at":"2026-01-05T11:00:00+01:00","name":"Ada","size":1})";
    load(R"([{"id":"a","at":"2026-01-05T10:05:00Z","name":"Ada B.","size":5}])");
    enable();
    load("[" + older + "]");
    EXPECT_EQ(row_a("name, size"), "Ada B.,5");

    provider.on("/current/a", Reply::json(json(older)));
    provider.on("/items/a", take_changes);
    // The older copy has the size 1. In the first round that must not look like a colleague's
    // change, and in the second, where 1 is what the caller wants, it must not look as if the
    // change had already arrived.
    for (const char* size : {"2", "1"}) {
        upsert(fmt::format(R"([{{"id":"a","size":{}}}])", size));
        load("[" + older + "]");
        EXPECT_EQ(row_a("name, size, _sync_state"), fmt::format("Ada B.,{},pending_update", size));
        tick();
        EXPECT_EQ(row_a("name, size, _sync_state"), fmt::format("Ada B.,{},synced", size));
        EXPECT_EQ(updates(), 1U) << "going back to the value of the older copy is a change too";
    }
}

TEST_F(WritebackConflict, IsFoundInAnotherSourceWhateverItsTimes) {
    const Json stream = json(R"({"mapping":{"at":"at"},"updated_at":"at"})");
    start(stream);
    load(R"([{"id":"a","name":"Ada","size":1,"at":"2025-01-01"}])");
    // Another header makes this another source, whose times cannot be ordered against those of the
    // first. The size 7 therefore counts, although its time of 2024 is before the stored 2025.
    define_stream(stream, R"({"client_headers":{"X-Tenant":"live"}})");
    enable();
    upsert(R"([{"id":"a","size":2}])");
    load(R"([{"id":"a","name":"Ada","size":7,"at":"2024-01-01"}])");
    EXPECT_EQ(row_a("size, _sync_state"), "2,conflict");
}

TEST_F(WritebackConflict, ATimeFarAheadHidesNoLaterChange) {
    define_stream({{"mapping", {{"at", "at"}}}, {"updated_at", "at"}, {"write", {{"fetch", fetch_code()}}}});
    connect();
    load(R"([{"id":"a","at":"2026-01-05T10:00:00Z","name":"Ada","size":1}])");
    enable();
    provider.on("/current/a", record(R"({"id":"a","at":"2026-01-05T10:00:00Z","name":"Ada","size":1})"));
    // The answer to the write carries a time in the year 2100. Taken at its word, it would make
    // every later version look old.
    provider.on("/items/a", record(R"({"id":"a","at":"2100-01-01T00:00:00Z","name":"Ada","size":2,"open":null})"));
    upsert(R"([{"id":"a","size":2}])");
    tick();
    load(R"([{"id":"a","at":"2026-01-05T10:01:00Z","name":"Ada B.","size":2}])");
    EXPECT_EQ(row_a("name"), "Ada B.");

    upsert(R"([{"id":"a","size":3}])");
    tick();
    // The same for the fetch: its time is far before 2100, yet the size 9 must be noticed as a
    // colleague's change.
    provider.on("/current/a", record(R"({"id":"a","at":"2026-01-05T10:02:00Z","name":"Ada B.","size":9})"));
    upsert(R"([{"id":"a","size":4}])");
    tick();
    EXPECT_EQ(row_a("_sync_state"), "conflict");
}

// Without a time of the last change only what the row had before tells an older copy, and soon a colleague may have
// gone back to that.
TEST_F(WritebackConflict, AnOlderCopyWithoutATimeIsDistrustedForAWhile) {
    start();
    provider.on("/items/a", take_changes);
    upsert(R"([{"id":"a","size":2}])");
    tick();
    // The copy equals the row before the write and is probably a late read, so the size 2 stays.
    // The record was still seen, so the row must not be marked as deleted either.
    load(kRecords);
    EXPECT_EQ(row_a("size, _deleted_at"), "2,null");
    load(R"([{"id":"a","name":"Ada B.","size":1,"open":true}])");
    EXPECT_EQ(row_a("name, size"), "Ada B.,1") << "it has something new";
    // The second change was written while the clock stood a day ahead.
    for (const auto* written : {"-6 minutes", "+1 day"}) {
        upsert(R"([{"id":"a","size":2}])");
        tick();
        execute(fmt::format("UPDATE _tavro_versions SET at=datetime('now','{}')", written));
        load(R"([{"id":"a","name":"Ada B.","size":1,"open":true}])");
        EXPECT_EQ(row_a("size"), "1") << written;
    }
}

TEST_F(WritebackConflict, IsNoneWithWhatAnEarlierTryHasBrought) {
    start({{"write", {{"fetch", fetch_code()}}}});
    provider.on("/current/a", Reply::json(json(kRecords)[0]));
    // The first send gets no answer, so whether the provider has applied the size 2 remains open.
    provider.on("/items/a", Reply::drop());
    upsert(R"([{"id":"a","size":2}])");
    tick();
    upsert(R"([{"id":"a","size":3}])");
    // The provider did apply it. Its 2 differs from the 1 that was loaded, but it is the caller's
    // own earlier value and nobody else's change.
    provider.on("/current/a", record(R"({"id":"a","name":"Ada","size":2,"open":true})"));
    provider.on("/items/a", take_changes);
    tick();
    tick();
    EXPECT_EQ(entries(), "done done");
    EXPECT_EQ(row_a("size, _sync_state"), "3,synced");
}

TEST_F(WritebackConflict, IsNoneWithAnUnseenValueThatAnEarlierTryHasBrought) {
    start({{"write", {{"fetch", fetch_code()}}}});
    policy(R"({"tables":{"items":{"columns":{"name":{"mask":"initial"}}}}})");
    for (const std::string name : {"Ada", "Eva"}) {
        const auto taken = Reply::json({{"id", "a"}, {"name", name}, {"size", 1}, {"open", true}});
        // The first try ends with 503, and yet the next fetch shows the new name: the provider had
        // applied it. With Ada that is no change, with Eva it is one, and both must end alike.
        provider.queue("/current/a", {Reply::json(json(kRecords)[0]), taken});
        provider.queue("/items/a", {Reply::status(503), taken});
        upsert(fmt::format(R"([{{"id":"a","name":"{}"}}])", name));
        tick();
        tick();
        EXPECT_EQ(row_a("_sync_state"), "synced") << name << ": a conflict would tell that it was no right guess";
    }
}

TEST_F(WritebackConflict, IsNoneWithAnUnseenValueOfWhichTheProviderHasShownNothing) {
    start({{"mapping", {{"at", "at"}}}, {"updated_at", "at"}});
    // The answer has only the ID, so nothing tells whether the name was taken.
    provider.on("/items/a", record(R"({"id":"a"})"));
    int day = 0;
    for (const char* name : {"Ada", "Eva"}) {
        policy(R"({"tables":{"items":{"columns":{"name":{"mask":"initial"}}}}})");
        // The second round sends the first change and then queues the same name again, so the load
        // meets an entry that waits behind one already sent.
        for (int i = 0; i < 2; ++i) {
            tick();
            upsert(fmt::format(R"([{{"id":"a","name":"{}"}}])", name));
        }
        drop_policies();
        // The rising day makes this a newer version, not an older copy that would be passed over.
        // It says Ada even after Eva was sent, and neither case may become a conflict.
        load(fmt::format(R"([{{"id":"a","name":"Ada","at":"2026-01-0{}"}}])", ++day));
        EXPECT_EQ(row_a("_sync_state"), "pending_update") << name;
        tick();
    }
}

TEST_F(WritebackConflict, IsNoneWithAValueThatOnlySeemedRefused) {
    start();
    // The provider answers with the size 1 instead of 2, so the write looks refused and the entry
    // fails.
    provider.on("/items/a", Reply::json(json(kRecords)[0]));
    upsert(R"([{"id":"a","size":2}])");
    tick();
    EXPECT_EQ(row_a("_sync_state"), "failed");
    upsert(R"([{"id":"a","size":3}])");
    // The 2 turns up after all. It comes from the failed entry, so it does not conflict with the 3
    // that waits now.
    load(R"([{"id":"a","name":"Ada","size":2,"open":true}])");
    EXPECT_EQ(row_a("size, _sync_state"), "3,pending_update");
}

TEST_F(WritebackConflict, AChangeThatSeemedRefusedIsOverOnceARunBringsIt) {
    start();
    provider.on("/items/a", Reply::json(json(kRecords)[0]));
    upsert(R"([{"id":"a","size":2}])");
    tick();
    EXPECT_EQ(row_a("_sync_state"), "failed");
    // The size is still the old one, so the entry stays failed, and only the name is merged.
    load(R"([{"id":"a","name":"Ada B.","size":1,"open":true}])");
    EXPECT_EQ(row_a("name, size, _sync_state"), "Ada B.,2,failed");
    // Now the run brings the wanted size. The entry is done without another send, and the error is
    // cleared from both the row and the entry.
    load(R"([{"id":"a","name":"Ada B.","size":2,"open":true}])");
    EXPECT_EQ(row_a("name, size, _sync_state, _sync_error"), "Ada B.,2,synced,null");
    EXPECT_EQ(entries("status, error"), "done,null");
}

TEST_F(WritebackConflict, KeepingOnesOwnIsANewWriteForTheProvider) {
    start();
    upsert(R"([{"id":"a","size":2}])");
    provider.on("/items/a", Reply::drop());
    tick();
    const auto key_sent = [&] { return provider.requests("/items/a").at(0).header("idempotency-key"); };
    // Kept for comparison: the first try was sent with this key and got no answer.
    const auto first = key_sent();
    load_theirs();
    EXPECT_EQ(row_a("_sync_state"), "conflict");
    provider.on("/items/a", take_changes);
    resolve(1, "keep_mine");
    tick();
    EXPECT_NE(key_sent(), first) << "the provider would only repeat its answer to the first try";
    // The new write still names only the size as changed; the name that came with their version is
    // not sent as the caller's change.
    EXPECT_EQ(provider.requests("/items/a").at(0).json().at("changes").dump(), R"({"size":2})");
    EXPECT_EQ(row_a("_sync_state"), "synced");
}

TEST_F(WritebackConflict, KnowsThatTheProviderDeletedItsRecord) {
    start(json(R"({"mapping":{"gone":"gone"},"deleted_flag":"gone"})"));
    upsert(R"([{"id":"a","size":2}])");
    load(R"([{"id":"a","name":"Ada","size":1,"gone":true},{"id":"b","name":"Bo"}])");
    // A deletion at the provider also stops the waiting change, and the person is told about it.
    EXPECT_EQ(shown_to_a_person()["is_deleted_there"], true);
    resolve(1, "take_theirs");
    // Taking their version restores the size 1 and keeps the row, but as a deleted one it no
    // longer appears in `items_active`.
    EXPECT_EQ(row_a("size, _sync_state"), "1,synced");
    EXPECT_EQ(rows("SELECT id FROM items_active"), "b");
}

// Many services write the time of a change in seconds, and some only its day.
TEST_F(WritebackConflict, IsFoundAlsoBetweenVersionsOfTheSameTime) {
    start(json(R"({"mapping":{"at":"at"},"updated_at":"at","raw":true})"));
    load(R"([{"id":"a","at":"2026-01-05","name":"Ada"}])");
    upsert(R"([{"id":"a","size":2}])");
    load(R"([{"id":"a","at":"2026-01-05","name":"by a colleague"}])");
    EXPECT_EQ(row_a("_sync_state"), "pending_update") << "both changes can stand";
    // With equal times neither version is the older one, so the size itself decides: 9 is neither
    // the loaded value nor the caller's 2.
    load(R"([{"id":"a","at":"2026-01-05","name":"by a colleague","size":9}])");
    EXPECT_EQ(row_a("_sync_state"), "conflict");

    // The run read the record before a person took the provider's version, so it has nothing new to write.
    Gate gate;
    provider.on("/items",
                Reply::json(json(R"([{"id":"a","at":"2026-01-05","name":"by a colleague","size":9}])")).held_by(gate));
    const auto job = start_run();
    // The run must have sent its request before the conflict is settled; otherwise it would not
    // overlap the decision. The gate holds back the answer until then.
    provider.wait_for_requests(1);
    resolve(1, "take_theirs");
    gate.release();
    EXPECT_EQ(call("job_status", job)["status"], "ok");
    // The run leaves the row as it was taken and does not mark it as deleted.
    EXPECT_EQ(row_a("name, _deleted_at"), "by a colleague,null");
}

// The run's copy holds a colleague's change, and nothing tells whether it is newer than the answer to the write.
TEST_F(WritebackConflict, ARunThatOverlapsAWriteLeavesItsRecordToTheNextRun) {
    start({{"mapping", {{"at", "at"}}},
           {"incremental", {{"cursor_field", "at"}}},
           {"code", "function run(ctx) { ctx.emit(ctx.http.get('/items').json); ctx.state.set('read') }"}});
    upsert(R"([{"id":"a","size":2}])");
    Gate gate;
    provider.on("/items", record(R"([{"id":"a","at":"2026-01-05","name":"Theirs","size":1}])").held_by(gate));
    provider.on("/items/a", take_changes);
    const auto job = start_run({{"advance", true}});
    // The order is fixed here: the run asks first, the write happens completely, and only then
    // does the run get its copy from before.
    provider.wait_for_requests(1);
    tick();
    gate.release();
    // The run succeeds but saves neither its state nor its watermark. If it moved on, an
    // incremental run would start behind the skipped record and the colleague's change would be
    // lost.
    EXPECT_EQ(members(call("job_status", job), {"status", "state_saved", "watermark"}),
              R"(["ok",null,"NOT advanced: 1 of the records were written back meanwhile, and the next run reads )"
              R"(them again"])");
}

TEST_F(WritebackConflict, ACancelThatFailsRestoresNothing) {
    change_on_both_sides();
    // The trigger makes the update of the entry fail, so restoring the row must be undone with it.
    // A row with its old values beside an entry that is still waiting would get the cancelled
    // change back at the next send.
    execute("CREATE TRIGGER jam BEFORE UPDATE ON _tavro_outbox BEGIN SELECT raise(ABORT, 'jammed'); END");
    EXPECT_EQ(resolve(1, "cancel"), "database: jammed");
    EXPECT_EQ(row_a("size, _sync_state"), "2,pending_update");
}

TEST_F(WritebackConflict, EntriesAreListedAsFarAsTheCallerMaySeeThem) {
    change_on_both_sides();
    tick();
    EXPECT_EQ(json_text(call("outbox_list")["entries"][0]["columns"]), R"(["size"])") << "what the entry changes";
    // For this caller `size` is hidden. The entry stays in the list, but neither its columns nor
    // its differences may mention it.
    become("bo@example.com", {"read", "write", "push"}, {"items.size"});
    upsert(R"([{"name":"Cy"},{"name":"Di"}])");
    const auto listed = [&](const char* filter) {
        const auto answer = call("outbox_list", json(filter));
        std::string text = json_text(answer["counts"]);
        for (const auto& entry : answer["entries"]) text += " " + entry["outbox_id"].dump();
        return text;
    };
    // Entries come newest first. The limit and the status shorten only the list, while the table
    // filter narrows the counts as well.
    EXPECT_EQ(listed(R"({"limit":2})"), R"({"failed":1,"queued":2} 3 2)");
    EXPECT_EQ(listed(R"({"status":"failed"})"), R"({"failed":1,"queued":2} 1)");
    EXPECT_EQ(listed(R"({"table":"others"})"), "{}");
    const auto conflict = call("outbox_list")["entries"][2];
    EXPECT_EQ(json_text(conflict["columns"]), "[]");
    EXPECT_EQ(conflict["conflict"]["differences"], Json::array());

    policy(R"({"tables":{"items":{"columns":{"open":"hide"}}}})");
    // Under a policy the callers see the entries they asked for themselves, and the counts follow
    // that. The other entry is answered as if it did not exist.
    EXPECT_EQ(listed("{}"), R"({"queued":2} 3 2)");
    EXPECT_EQ(json_text(call("connector_write_status")["streams"][0]["outbox"]), R"({"queued":2})");
    EXPECT_EQ(on_entry("outbox_cancel", 1), "no outbox entry 1: `outbox_list`");
    caller = "ana@example.com";
    EXPECT_EQ(listed("{}"), R"({"failed":1} 1)");
    // Ana gets her own entry back, but without the conflict, since the policy now hides a column
    // of the table from her too.
    EXPECT_FALSE(call("outbox_list")["entries"][0].contains("conflict"));

    become("cy@example.com", {"read"});
    EXPECT_THAT(on_entry("outbox_cancel", 2).dump(), HasSubstr("right 'push' missing"));
}

// A new row that failed has no ID by which whoever sees only some rows could write it again.
TEST_F(WritebackConflict, AMemberTakesBackTheirChangeOfARowThatTheySee) {
    start();
    policies_of_teams(
        {R"({"tables":{"items":{"rows":"size=1","columns":{"id":"allow","name":"allow","size":"allow"}}}})"});
    provider.on("/new", Reply::status(422));
    upsert(R"([{"name":"Bad","size":1}])");
    tick();
    // The failed create has no record at the provider, so its row is removed and the two loaded
    // ones remain.
    EXPECT_EQ(members(on_entry("outbox_cancel", 1), {"status"}), R"(["cancelled"])");
    EXPECT_EQ(rows("SELECT count(*) FROM items"), "2");
    upsert(R"([{"id":"a","name":"Ida"}])");
    // The size 7 takes the row out of the member's sight. Their own entry can then no longer be
    // cancelled by them.
    execute("UPDATE items SET size=7 WHERE id='a'");
    EXPECT_THAT(on_entry("outbox_cancel", 2).dump(), HasSubstr("something is kept from you"));
}

// Somebody changes the hidden column while the caller waits for the writer.
TEST_F(WritebackConflict, NobodyUndoesAHiddenChangeThatHasJustJoined) {
    start();
    upsert(R"([{"id":"a","name":"Ida"}])");
    become("bo@example.com", {"read", "write", "push"}, {"items.size"});
    // The test holds the writer itself, so the cancel in the other thread has to wait. It is an
    // `optional` so that it can be let go before `answer.get()`, which would otherwise wait
    // forever.
    std::optional<WriterLock> writer(std::in_place, store, "ana@example.com");
    auto answer = std::async(std::launch::async, [&] { return on_entry("outbox_cancel", 1); });
    // Only once the cancel is waiting for the writer may the hidden change be added; whatever it
    // checked before is then out of date.
    EXPECT_TRUE(eventually([&] { return writer->wanted(); }));
    writer->db().run("UPDATE items SET size=2 WHERE id='a'");
    writer->db().run(
        "UPDATE _tavro_outbox SET payload=json_set(payload, '$.changes.size', json('{\"old\":1,\"new\":2}'))");
    writer.reset();
    EXPECT_EQ(answer.get(),
              "entry 1 changes 'items', of which something is kept from you: somebody who sees all of it decides");
    // The cancel must judge the entry again once it has the writer. Neither the visible name nor
    // the hidden size has been undone.
    EXPECT_EQ(row_a("name, size"), "Ida,2");
}

TEST_F(WritebackConflict, ARunLeavesAChangeAloneThatIsBeingSent) {
    start();
    Gate gate;
    provider.on("/items/a", record(R"({"id":"a","name":"Ada","size":2,"open":true})").held_by(gate));
    upsert(R"([{"id":"a","size":2}])");
    auto sending = std::async(std::launch::async, [&] { tick(); });
    // The change has left and its answer is held back, so the run below surely meets an entry that
    // is being sent.
    provider.wait_for_requests(1);
    provider.on("/items", record(R"([{"id":"a","name":"Ada","size":7,"open":true},{"id":"b","name":"Bo"}])"));
    // The run reads the size 7, perhaps from before the write. It must not turn the entry into a
    // conflict, since the answer on its way settles it.
    run();
    gate.release();
    sending.get();
    EXPECT_EQ(entries("status"), "done");
    EXPECT_EQ(row_a("size, _sync_state"), "2,synced");
}

TEST_F(WritebackConflict, WhoeverGoesBackToAnEarlierValueKeepsThatChange) {
    start();
    provider.on("/items/a", take_changes);
    upsert(R"([{"id":"a","size":2}])");
    tick();
    // This takes the sent change out of the time in which an older copy is distrusted, so the load
    // below is believed.
    execute("UPDATE _tavro_versions SET at=datetime('now','-6 minutes')");
    upsert(R"([{"id":"a","size":1}])");
    // The loaded size equals the wanted 1, but it is also the value from before the first write.
    // It proves nothing about the new change, which must still be sent.
    load(R"([{"id":"a","name":"Ada B.","size":1,"open":true},{"id":"b","name":"Bo"}])");
    tick();
    EXPECT_EQ(provider.requests("/items/a").size(), 1U) << row_a("name, size, _sync_state") << entries("status, error");
}

}  // namespace
}  // namespace tavro::test
