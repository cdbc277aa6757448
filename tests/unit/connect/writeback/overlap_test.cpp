#include <fmt/format.h>

#include <atomic>
#include <random>
#include <thread>

#include "base/env.h"
#include "base/text.h"
#include "support/eventually.h"
#include "writeback_space.h"

// Runs read a provider while people write to it from both sides, and a fifth of the writes goes wrong.
// TAVRO_OVERLAP_TIME sets for how many seconds.
namespace tavro::test {
namespace {

constexpr int kRecordCount = 24, kPage = 10, kPeople = 4;

// Keeps records and repeats the answer to an idempotency key that it knows. Until it is calm, colleagues change its
// records, and writes fail, lose their answers or take their time.
class BusyProvider {
  public:
    BusyProvider(Peer& peer, unsigned seed) : random_(seed) {
        for (int i = 0; i < kRecordCount; ++i)
            records_[fmt::format("r{:02}", i)] = {{"id", fmt::format("r{:02}", i)}, {"name", "first"}, {"size", 0}};
        for (auto& [id, record] : records_) stamp(record);
        peer.otherwise([this](const KeptRequest& request) { return answer(request); });
    }

    void calm_down() { calm_ = true; }
    int changes_by_colleagues() const { return changes_; }

    std::string records() {
        const std::lock_guard lock(mutex_);
        std::vector<std::string> rows;
        for (const auto& [id, record] : records_)
            rows.push_back(fmt::format("{},{},{}", id, bare_text(record["name"]), bare_text(record["size"])));
        return join(rows, " ");
    }

  private:
    int roll(int sides) { return static_cast<int>(random_() % static_cast<unsigned>(sides)); }
    // Times that differ by a millisecond.
    void stamp(Json& record) {
        record["at"] = fmt::format("2026-01-01T{:02}:{:02}:{:02}.{:03}Z", clock_ / 3'600'000, clock_ / 60'000 % 60,
                                   clock_ / 1000 % 60, clock_ % 1000),
        ++clock_;
    }

    void let_a_colleague_act() {
        if (calm_ || roll(3) > 0) return;
        auto& record = records_[fmt::format("r{:02}", roll(kRecordCount))];
        record[roll(2) > 0 ? "name" : "size"] = 1000 + roll(1000);
        stamp(record);
        ++changes_;
    }

    Reply answer(const KeptRequest& request) {
        const std::lock_guard lock(mutex_);
        let_a_colleague_act();
        const auto id = request.path.substr(request.path.rfind('/') + 1);
        if (request.method == "PATCH") return write(id, request);
        if (request.path.starts_with("/current/")) return Reply::json(records_.at(id));
        return Reply::json(page_after(request.parameter("after"), request.parameter("by")));
    }

    Reply write(const std::string& id, const KeptRequest& request) {
        const int luck = calm_ ? 9 : roll(10);
        if (luck == 0) return Reply::status(503);
        auto& known = answers_[request.header("idempotency-key")];
        if (known.is_null()) {
            auto& record = records_.at(id);
            record.update(request.json().at("changes"));
            stamp(record);
            known = record;
        }
        if (luck == 1) return Reply::drop();
        return luck < 5 ? Reply::json(known).after(std::chrono::milliseconds(roll(30))) : Reply::json(known);
    }

    // The next records in the order of their ids or of their changes.
    Json page_after(const std::string& after, const std::string& by) const {
        std::map<std::string, Json> ordered;
        for (const auto& [id, record] : records_)
            if (record.at(by).text() > after) ordered[record.at(by)] = record;
        Json page = Json::array();
        for (const auto& [place, record] : ordered)
            if (page.size() < kPage) page.push_back(record);
        return page;
    }

    std::mutex mutex_;
    std::mt19937 random_;
    std::map<std::string, Json> records_, answers_;
    std::atomic<bool> calm_ = false;
    std::atomic<int> changes_ = 0;
    int clock_ = 0;
};

struct Overlap : WritebackSpace, testing::WithParamInterface<const char*> {
    // Reads all pages before it hands a record over.
    static std::string collecting(const char* by) {
        return fmt::format(
            "function run(ctx) {{ const all = []; let after = ctx.cursor || ''; for (;;) {{"
            "  const {{json, status}} = ctx.http.get('/items', {{after, by: '{0}'}});"
            "  if (status !== 200) throw new Error('HTTP ' + status);"
            "  if (json.length === 0) break; all.push(...json); after = json.at(-1).{0}; }} ctx.emit(all); }}",
            by);
    }

    void prepare_stream() {
        const bool incremental = GetParam() == std::string_view("incremental");
        Json changes = {{"code", collecting(incremental ? "at" : "id")}, {"write", {{"fetch", fetch_code()}}}};
        if (incremental)
            test::merge(changes,
                        json(R"({"mapping":{"at":"at"},"updated_at":"at","incremental":{"cursor_field":"at"}})"));
        define_stream(changes);
        connect();
        ASSERT_EQ(member(dry_run(), "status"), "ok");
        ASSERT_EQ(member(run({{"advance", true}}), "status"), "ok");
        enable();
    }

    // Until the time is over, several threads do their work again and again.
    void work_side_by_side(std::chrono::seconds time, const std::function<void(std::mt19937&)>& write) {
        std::vector<std::jthread> threads;
        const auto repeat = [&](std::function<void()> work) {
            threads.emplace_back([work = std::move(work)](std::stop_token stop) {
                while (!stop.stop_requested()) work();
            });
        };
        for (unsigned person = 0; person < kPeople; ++person)
            repeat([&write, random = std::mt19937(person)]() mutable { write(random); });
        repeat([&] { run({{"advance", true}}); });
        repeat([&] {
            send_changes();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        });
        repeat([&] {
            settle_conflicts();
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        });
        std::this_thread::sleep_for(time);
    }

    // A person keeps every second change.
    void settle_conflicts() {
        const Json entries = call("outbox_list", {{"status", "failed"}, {"limit", 200}})["entries"];
        for (const auto& entry : entries) {
            if (!entry.contains("conflict")) continue;
            EXPECT_FALSE(entry["conflict"]["differences"].empty()) << entry;
            const int id = entry.at("outbox_id");
            resolve(id, id % 2 == 0 ? "keep_mine" : "take_theirs");
            ++conflicts_;
        }
    }
    int conflicts_ = 0;

    // Retries what has failed, and sends and reads until nothing waits.
    void settle() {
        EXPECT_TRUE(eventually([&] {
            for (const auto& id : split(rows("SELECT id FROM _tavro_outbox WHERE status='failed'"), ' '))
                if (!id.empty()) on_entry("outbox_retry", std::stoi(id));
            execute("UPDATE _tavro_outbox SET next_at=datetime('now') WHERE status='queued'");
            send_changes();
            return rows("SELECT count(*) FROM _tavro_outbox WHERE status IN ('queued','sending')") == "0";
        }));
        EXPECT_EQ(member(run({{"advance", true}}), "status"), "ok");
    }

    std::string table() { return rows("SELECT id, name, size FROM items ORDER BY id"); }
};

TEST_P(Overlap, LeavesBothSidesAlike) {
    BusyProvider records(provider, 39);
    prepare_stream();
    std::atomic<int> changed = 0, refused = 0;
    work_side_by_side(
        std::chrono::seconds(parse_integer(env_or("TAVRO_OVERLAP_TIME", "2")).value()), [&](auto& random) {
            const Json row = {{"id", fmt::format("r{:02}", random() % kRecordCount)}, {"size", random() % 1000}};
            ++(upsert(json_text(Json::array({row}))).is_object() ? changed : refused);
            std::this_thread::sleep_for(std::chrono::milliseconds(random() % 20));
        });
    records.calm_down();
    settle();

    settle_conflicts();
    settle();
    // Without times of change, values that the row had before pass for an old answer until some minutes later.
    execute("UPDATE _tavro_versions SET at=datetime(at,'-6 minutes')");
    EXPECT_EQ(member(run({{"advance", true}}), "status"), "ok");
    EXPECT_EQ(table(), records.records());
    std::cout << fmt::format("{} changes here, {} refused, {} by colleagues, {} conflicts for a person, {} runs\n",
                             changed.load(), refused.load(), records.changes_by_colleagues(), conflicts_,
                             rows("SELECT count(*) FROM _tavro_connector_runs"));
}

INSTANTIATE_TEST_SUITE_P(, Overlap, testing::Values("full", "incremental"));

}  // namespace
}  // namespace tavro::test
