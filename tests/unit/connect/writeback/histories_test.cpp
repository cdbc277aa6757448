/*
 * Plays random edits against a simulated service and checks that none gets lost without an
 * explanation. Edits made here wait in the outbox until send_all() delivers them to
 * PeculiarService, which changes `records_` but answers reads from `shown_`, a copy that may be
 * older. It keeps the result of each write by idempotency key, and check_entries() compares those
 * results with the outbox. That check needs an outbox with nothing waiting; after it the failed
 * entries are cancelled, and a last run must make the local table equal to the service's.
 */
#include <fmt/format.h>

#include <random>
#include <set>

#include "base/env.h"
#include "base/json_view.h"
#include "base/text.h"
#include "outbox/same_value.h"
#include "writeback_space.h"

// Random histories, one for each seed: people write here, colleagues write at the service, runs read, and the service
// has its own ways. TAVRO_HISTORIES sets how many there are.
namespace tavro::test {
namespace {

// So few records make edits from both sides often meet on the same one.
constexpr int kRecords = 4, kSteps = 60;

// Rounds sizes, never changes `open`, answers 200 to a name that it refuses, and repeats its answer to a key it knows.
// It merges every new record into one that it has, and may leave that as it is.
// It may answer a write with the ID alone, and what it reads from may lag behind what was written.
class PeculiarService {
  public:
    // Half of the seeds give a service with change times, and half one that echoes records, each
    // drawn on its own.
    PeculiarService(Peer& peer, unsigned seed) : random(seed), stamps(roll(2) > 0), echoes(roll(2) > 0) {
        for (int i = 0; i < kRecords; ++i) {
            const auto id = fmt::format("r{}", i);
            records_[id] = {{"id", id}, {"name", "first"}, {"size", 10 * i}, {"open", true}, {"at", next_time()}};
        }
        catch_up();
        peer.otherwise([this](const KeptRequest& request) { return answer(request); });
    }

    // Gives 0 to sides - 1, so `roll(3) > 0` holds two times in three. Steps and service share one
    // generator: an added or removed draw changes the rest of every history.
    int roll(int sides) { return static_cast<int>(random() % static_cast<unsigned>(sides)); }
    std::string any_record() { return fmt::format("r{}", roll(kRecords)); }

    // Sizes run from 1000 to 10990 in tens, far above the 0 to 99 written here, so the two sides
    // cannot be confused. The change stays out of `shown_` until the next catch_up().
    void let_a_colleague_act() {
        auto& record = records_.at(any_record());
        if (roll(2) > 0)
            record["size"] = 10 * (100 + roll(1000));
        else
            record["name"] = fmt::format("theirs {}", roll(1000));
        record["at"] = next_time();
    }

    void catch_up() { shown_ = records_; }

    // Takes the true records, not the shown ones. The map is sorted by ID, which fits the ORDER BY
    // of the query that this is compared with.
    std::string table() const {
        std::vector<std::string> rows;
        for (const auto& [id, record] : records_)
            rows.push_back(fmt::format("{},{},{},{}", id, bare_text(record["name"]), bare_text(record["size"]),
                                       record["open"] == true ? 1 : 0));
        return join(rows, " ");
    }

    // Must stay above `stamps` and `echoes`: members are initialized in the order of declaration,
    // and both of those call roll().
    std::mt19937 random;
    const bool stamps;                  // it tells when a record changed
    const bool echoes;                  // it answers a write with the record
    std::map<std::string, Json> acted;  // the record after the write of each idempotency key

  private:
    // Moves one second on at every call, so no two changes share a time: a clock of 75 gives
    // 00:01:15.
    std::string next_time() {
        ++clock_;
        return fmt::format("2026-01-01T{:02}:{:02}:{:02}Z", clock_ / 3600, clock_ / 60 % 60, clock_ % 60);
    }

    Reply answer(const KeptRequest& request) {
        const auto id = request.path.substr(request.path.rfind('/') + 1);
        if (request.method == "PATCH") return write(id, request);
        // The record for a key is settled at its first POST, and try_emplace keeps it when the key
        // comes again. any_record() is drawn in either case.
        if (request.method == "POST")
            return write(merged_.try_emplace(request.header("idempotency-key"), any_record()).first->second, request);
        if (request.path.starts_with("/current/")) return Reply::json(shown_.at(id));
        Json page = Json::array();
        for (const auto& [key, record] : shown_) page.push_back(record);
        return Reply::json(page);
    }

    // One in eight writes fails, and as many answers get lost.
    Reply write(const std::string& id, const KeptRequest& request) {
        const auto key = request.header("idempotency-key");
        // A key may come again after a failure or a lost answer, but not once its answer has been
        // delivered.
        EXPECT_FALSE(answered_.contains(key)) << "sent again: " << request.body;
        const int luck = roll(8);
        // Fails before anything is changed, unlike the dropped answer below, where the write has
        // taken effect and the sender cannot know it.
        if (luck == 0) return Reply::status(503);
        const Json sent = request.json();
        // A repeated key changes nothing a second time. A body without `changes` is applied with
        // its whole `row`.
        if (!acted.contains(key)) acted[key] = change(records_.at(id), sent.value("changes", sent.at("row")));
        if (roll(3) > 0) catch_up();
        if (luck == 1) return Reply::drop();
        answered_.insert(key);
        // Echoes the record as it was right after this write, even if a colleague has changed it
        // since.
        return Reply::json(echoes ? acted[key] : Json{{"id", id}});
    }

    // For a name that is refused or known the whole change is ignored, its size included, and the
    // time stays. Otherwise the size is rounded down, 47 to 40, and `open` is passed over. Returns
    // a copy, so later edits do not alter what `acted` holds.
    Json change(Json& record, const Json& changes) {
        const auto name = text_or_empty(member(changes, "name"));
        if (name.starts_with("refused") || name.starts_with("known")) return record;
        if (changes.contains("name")) record["name"] = changes["name"];
        if (changes.contains("size")) record["size"] = changes["size"].get<int>() / 10 * 10;
        record["at"] = next_time();
        return record;
    }

    std::set<std::string> answered_;
    std::map<std::string, std::string> merged_;  // the record of each new one, by its key
    std::map<std::string, Json> records_, shown_;
    int clock_ = 0;
};

struct RandomHistories : WritebackSpace, testing::WithParamInterface<int> {
    PeculiarService service{provider, static_cast<unsigned>(GetParam())};

    void prepare_stream() {
        Json changes = {{"write", {{"fetch", fetch_code()}}}};
        // Without change times the stream gets no `updated_at`, so those seeds have to detect
        // changes without it.
        if (service.stamps) test::merge(changes, json(R"({"mapping":{"at":"at"},"updated_at":"at"})"));
        define_stream(changes);
        connect();
        ASSERT_EQ(member(dry_run(), "status"), "ok");
        ASSERT_EQ(member(run(), "status"), "ok");
        enable();
    }

    // One row in eight carries nothing but its ID. A quarter of the names are of the kind that the
    // service refuses, and most sizes are no multiple of ten, so partly taken edits are common.
    void write_here() {
        Json row = {{"id", service.any_record()}};
        if (service.roll(2) > 0) row["size"] = service.roll(100);
        if (service.roll(3) > 0)
            row["name"] = fmt::format("{} {}", service.roll(4) > 0 ? "mine" : "refused", service.roll(9));
        if (service.roll(4) == 0) row["open"] = service.roll(2);
        upsert(json_text(Json::array({row})));
    }

    void add_known_record() {
        const auto name = fmt::format("{} {}", service.roll(2) > 0 ? "mine" : "known", service.roll(9));
        upsert(json_text(Json::array({{{"name", name}, {"size", service.roll(100)}}})));
        if (service.roll(3) > 0) return;
        send_all();
        // Edits records whose creation has not gone through yet, because it failed or its answer
        // was lost. The 5 would be rounded to 0.
        sql("UPDATE items SET size=5 WHERE _sync_state='pending_create'");
    }

    void send_all() {
        // Makes every queued entry due at once, so that retries need no waiting.
        execute("UPDATE _tavro_outbox SET next_at=datetime('now') WHERE status='queued'");
        tick();
    }

    // A person decides on one of the entries that need it.
    void decide(std::string_view condition) {
        const auto id = rows(fmt::format("SELECT id FROM _tavro_outbox WHERE {} LIMIT 1", condition));
        if (id.empty()) return;
        const bool conflict = rows("SELECT 1 FROM _tavro_outbox WHERE error_kind='conflict' AND id=" + id) == "1";
        const bool keeps = service.roll(2) > 0;
        resolve(std::stoi(id), conflict ? (keeps ? "keep_mine" : "take_theirs") : (keeps ? "retry" : "cancel"));
    }

    // Of 13 equal chances, 4 write here, 2 are a colleague's, 3 send, and one each goes to
    // catching up, deciding, adding and running.
    void take_step() {
        const int step = service.roll(13);
        if (step < 4) return write_here();
        if (step < 6) return service.let_a_colleague_act();
        if (step < 9) return send_all();
        if (step < 10) return service.catch_up();
        if (step < 11) return decide("status='failed'");
        if (step < 12) return add_known_record();
        run();
    }

    void check_entries() {
        auto db = store_reader(store);
        for (auto& row : db->query("SELECT id, status, idempotency_key, payload, coalesce(error,''), "
                                   "(SELECT _sync_state || coalesce(_sync_error,'') FROM items "
                                   "WHERE _source_id=row_key->>0) FROM _tavro_outbox")) {
            const auto what =
                fmt::format("entry {} {} {} {}: {}", row.text(0), row.text(1), row.text(3), row.text(4), row.text(5));
            const auto payload = json(row.view(3));
            if (row.view(1) == "failed") {
                EXPECT_NE(row.view(4), "") << what;
                EXPECT_TRUE(row.view(5).starts_with("failed") || row.view(5).starts_with("conflict")) << what;
            }
            // Skips entries that are unfinished, and those closed without the service having acted
            // on their key.
            if (row.view(1) != "done" || !service.acted.contains(row.text(2))) continue;
            const auto& made = service.acted.at(row.text(2));
            for (const auto& [column, change] : payload["changes"].items()) {
                // An edited column must either have arrived or be named in the entry's error. With
                // size 47 stored as 40 it has not arrived, so the error has to contain `size`.
                const bool taken = is_same_value(change["new"], made[column]);
                const bool is_named = row.text(4).find(column) != std::string::npos;
                EXPECT_TRUE(taken || is_named) << column << " is " << made[column] << " after " << what;
                // A later look may find that a colleague has changed the column since.
                EXPECT_FALSE(taken && is_named && service.echoes) << column << ": " << what;
            }
        }
    }
};

TEST_P(RandomHistories, EndWithEachEditTakenOrExplained) {
    prepare_stream();
    for (int i = 0; i < kSteps; ++i) take_step();
    service.catch_up();
    const auto waiting = [&] {
        return rows("SELECT count(*) FROM _tavro_outbox WHERE status IN ('queued','sending')");
    };
    // Sending may fail at random, so it is repeated; the limit turns an entry that never settles
    // into a failed test instead of an endless one.
    for (int i = 0; i < 100 && waiting() != "0"; ++i) send_all();
    EXPECT_EQ(waiting(), "0");
    // Has to come before the cancelling below, which would remove the failed entries that it
    // examines.
    check_entries();

    while (entries("status").find("failed") != std::string::npos) {
        for (const auto& id : split(rows("SELECT id FROM _tavro_outbox WHERE status='failed'"), ' '))
            resolve(std::stoi(id), "cancel");
    }
    // No copy lags behind for so long.
    service.catch_up();
    execute("UPDATE _tavro_versions SET at='2026-01-01 00:00:00'");
    EXPECT_EQ(member(run(), "status"), "ok");
    // Holds after the cancelling and the last run, when no local edit is left that could differ
    // from the service.
    EXPECT_EQ(rows("SELECT id, name, size, open FROM items ORDER BY id"), service.table());
}

// The upper end is excluded, so the default of 8 gives the seeds 0 to 7.
INSTANTIATE_TEST_SUITE_P(, RandomHistories,
                         testing::Range(0, static_cast<int>(parse_integer(env_or("TAVRO_HISTORIES", "8")).value())));

}  // namespace
}  // namespace tavro::test
