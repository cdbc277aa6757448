/*
 * Checks how 64-bit ids are rounded to what a JavaScript number prints, and how rows stored under
 * such rounded ids get their exact ids back. The later tests serve exact records, insert rows by
 * SQL as an earlier load would have left them, run the stream and read the tables. Rows, history
 * and waiting changes all have to move to the exact id together.
 */
#include "runs/rounded_ids.h"

#include "support/run_space.h"

namespace tavro::test {
namespace {

struct RoundedIds : RunSpace {};

TEST_F(RoundedIds, AreThoseOfJavaScript) {
    // Up to 9007199254740991 every integer is exact. 9007199254740993 lies halfway between two
    // doubles and goes to the even one, ending in 992. 1152921504606846977 becomes the double
    // 1152921504606846976, which prints with its shortest digits and zeros, as
    // 1152921504606847000.
    for (const auto& [id, rounded] :
         std::vector<std::pair<std::int64_t, std::int64_t>>{{9'007'199'254'740'991, 9'007'199'254'740'991},
                                                            {9'007'199'254'740'993, 9'007'199'254'740'992},
                                                            {123'456'789'012'345'678, 123'456'789'012'345'680},
                                                            {1'152'921'504'606'846'977, 1'152'921'504'606'847'000},
                                                            {9'223'372'036'854'775'000, 9'223'372'036'854'775'000}})
        EXPECT_EQ(rounded_id(id), rounded);
}

// 9007199254740993 is a new record and not the stored one, which was created at another time. The last two were one
// row.
TEST_F(RoundedIds, AreCompletedWhenTheirRecordsComeAgain) {
    serve(R"([[{"id":1234567890123456789,"name":"changed","at":"2020"},{"id":9007199254740993,"name":"new","at":"2026"},
               {"id":36028797018963968,"at":"2020"},{"id":36028797018963969,"at":"2020"}]])");
    prepare(kPages, R"({"mapping":{"at":"at"},"created_at":"at"})");
    execute(R"sql(
UPDATE _tavro_form_steps SET taken_at='2026-01-02';
INSERT INTO items(id, name, at, _source_id, _source_created_at, _loaded_at) VALUES
    ('1234567890123456800', 'old', '2020', '1234567890123456800', '2020', '2026-01-01'),
    ('9007199254740992', 'other', '2021', '9007199254740992', '2021', '2026-01-01'),
    ('36028797018963970', 'third', '2020', '36028797018963970', '2020', '2026-01-01'))sql");
    run();
    // The flag is 1 for a row that was kept and 0 for a new one. Both 36028797018963968 and
    // 36028797018963969 round to 36028797018963970, so the first takes over the stored row and the
    // second is inserted.
    EXPECT_EQ(rows("SELECT id, name, _loaded_at < '2026-01-02' FROM items WHERE id=_source_id ORDER BY id"),
              "1234567890123456789,changed,1 36028797018963968,null,1 36028797018963969,null,0 "
              "9007199254740992,other,1 9007199254740993,new,0");
}

TEST_F(RoundedIds, AreCompletedTogetherWithTheHistoryAndTheChangeThatWaits) {
    serve(R"([[{"id":1234567890123456789,"name":"old","size":7}]])");
    prepare(kPages);
    execute(R"sql(
INSERT INTO items(id, name, size, _source_id, _sync_state, _loaded_at) VALUES
    ('1234567890123456800', 'mine', 5, '1234567890123456800', 'pending_update', '2026-01-01');
INSERT INTO _tavro_outbox(table_name, connector, stream, connection, op, row_key, payload, idempotency_key) VALUES
    ('items', 'crm', 'items', 'default', 'update', '["1234567890123456800","default"]',
     '{"changes":{"name":{"old":"old","new":"mine"}},"provider_id":"1234567890123456800"}', 'k'))sql");
    run();
    // The size comes from the provider, while the name keeps the local value whose update still
    // waits.
    EXPECT_EQ(rows("SELECT _source_id, name, size, _sync_state FROM items"),
              "1234567890123456789,mine,7,pending_update");
    EXPECT_EQ(rows("SELECT DISTINCT row_key->>0 FROM _tavro_history"), "1234567890123456789");
    EXPECT_EQ(rows("SELECT row_key->>0, payload->>'provider_id' FROM _tavro_outbox"),
              "1234567890123456789,1234567890123456789");
}

}  // namespace
}  // namespace tavro::test
