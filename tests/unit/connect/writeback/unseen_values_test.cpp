#include <fmt/format.h>

#include <random>

#include "writeback_space.h"

namespace tavro::test {
namespace {

// How the stream's handlers and its records are made.
struct Shape {
    bool has_times, has_fetch;
    enum Answer { whole, only_id, read_afterwards } answer;
};

// A service with one record, and a person who writes its name without seeing it.
struct Guesser : WritebackSpace {
    void TestBody() override {}

    Guesser(const std::string& name, const Shape& shape) : shape(shape) {
        change({{"id", "a"}, {"name", name}, {"size", 1}, {"open", true}});
        Json changes = {{"mapping", {{"at", "at"}}}, {"updated_at", shape.has_times ? Json("at") : Json()}};
        if (shape.has_fetch) changes["write"]["fetch"] = fetch_code();
        if (shape.answer == Shape::read_afterwards)
            changes["write"]["update"] =
                "function run(ctx) { const answer = ctx.http.patch('/items/a', ctx.write);"
                " if (answer.status !== 200) throw new Error(`HTTP ${answer.status}`);"
                " ctx.emit(ctx.http.get('/current/a').json) }";
        start(changes);
        provider.on("/current/a", [this](const KeptRequest&) { return Reply::json(there); });
        provider.on("/items/a", [this](const KeptRequest& request) { return answer(request.json()["changes"]); });
        load_record();
    }

    void change(const Json& values) {
        there.update(values);
        if (shape.has_times) there["at"] = fmt::format("2026-01-05T10:00:{:02}Z", ++changes_there);
    }

    Reply answer(Json changes) {
        if (mood == "refuses") return Reply::status(422);
        if (mood == "is busy") return Reply::status(503);
        if (mood == "ignores the name") changes.erase("name");
        change(mood == "ignores all" ? Json::object() : changes);
        if (mood == "takes it and fails") return Reply::status(503);
        return Reply::json(shape.answer == Shape::only_id ? Json{{"id", "a"}} : there);
    }

    void load_record() {
        drop_policies();
        provider.on("/items", Reply::json(Json::array({there})));
        run();
        policy(R"({"tables":{"items":{"columns":{"name":{"mask":"initial"}}}}})");
    }

    std::string act(unsigned action, unsigned value) {
        static constexpr const char* kMoods[] = {"takes it",         "refuses",     "is busy", "takes it and fails",
                                                 "ignores the name", "ignores all", "takes it"};
        if (action < 3) mood = kMoods[value];
        if (action == 3 || action == 4) return json_text(upsert(R"([{"id":"a","name":"Ada"}])"));
        if (action == 5) return json_text(upsert(fmt::format(R"([{{"id":"a","size":{},"name":"Ada"}}])", value)));
        if (action == 6) return json_text(upsert(fmt::format(R"([{{"id":"a","size":{}}}])", value)));
        if (action == 7) change({{"size", 70 + value}});
        if (action == 8) load_record();
        if (action > 8) tick();
        return "";
    }

    std::string all_that_they_see() {
        const auto outbox = call("outbox_list");
        auto seen = json_text(outbox["counts"]);
        for (const auto& entry : outbox["entries"])
            seen += members(entry, {"outbox_id", "status", "error", "columns", "attempts", "provider_id", "conflict"});
        const auto* const query =
            "SELECT id, name, size, open, _sync_state, _sync_error, _source_updated_at, _source_hash FROM items";
        return seen + json_text(call("sql_query", {{"sql", query}})["rows"]);
    }

    const Shape shape;
    Json there = Json::object();
    int changes_there = 0;
    std::string mood = "takes it";
};

struct UnseenValues : testing::TestWithParam<unsigned> {};

// Two services that differ in the unseen name alone, and are otherwise used alike.
TEST_P(UnseenValues, AreConfirmedByNothingThatAWriterSees) {
    const auto seed = GetParam();
    const Shape shape{seed % 2 == 1, seed / 2 % 2 == 1, static_cast<Shape::Answer>(seed / 4 % 3)};
    Guesser right("Ada", shape), wrong("Ann", shape);
    std::mt19937 dice(seed);
    std::string story;
    for (int step = 0; step < 20; ++step) {
        const auto action = dice() % 12, value = dice() % 7;
        story += fmt::format(" {}/{}", action, value);
        ASSERT_EQ(right.act(action, value), wrong.act(action, value)) << story;
        ASSERT_EQ(right.all_that_they_see(), wrong.all_that_they_see()) << story;
    }
}

INSTANTIATE_TEST_SUITE_P(Seeds, UnseenValues, testing::Range(0U, 12U));

}  // namespace
}  // namespace tavro::test
