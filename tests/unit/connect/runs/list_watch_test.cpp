#include "runs/list_watch.h"

#include <gmock/gmock.h>

namespace tavro {
namespace {

// One answer, and what the script then emitted. A record is {key, content}.
struct Part {
    ListPage page;
    std::vector<ListWatch::Record> records = {};
};
using Reading = std::vector<Part>;

constexpr ListPage on(std::size_t list, std::size_t position, std::optional<std::int64_t> total = {}) {
    return {list, position, total};
}

void read(ListWatch& lists, const Reading& reading) {
    for (const auto& [page, records] : reading) {
        lists.answered(page);
        if (!records.empty()) lists.emitted(records, {}, {});
    }
}

TEST(ListWatch, TellsAListThatMovedFromOneThatRepeatsRecords) {
    const Reading wrong_key = {{on(1, 1), {{1, 1}, {2, 2}}}, {on(1, 2), {{1, 8}, {3, 3}}}};
    const Reading no_order = {{on(1, 1), {{1, 1}, {2, 2}}}, {on(1, 2), {{3, 3}, {1, 1}}}};
    const Reading estimate = {{on(1, 1, 9), {{1, 1}, {2, 2}}}, {on(1, 2, 6), {{3, 3}, {4, 4}}}};
    const struct {
        const char* what;
        std::vector<Reading> readings;
        bool has_changed;
        std::size_t same_key = 0;
    } cases[] = {
        {"an edited record went to the end", {{{on(1, 1), {{1, 1}, {2, 2}}}, {on(1, 2), {{4, 4}, {1, 9}}}}}, true},
        {"a record was deleted", {{{on(1, 1, 5), {{1, 1}, {2, 2}}}, {on(1, 2, 4), {{4, 4}}}}}, true},
        {"a record joined at the end", {{{on(1, 1, 2), {{1, 1}}}, {on(1, 2, 3), {{2, 2}, {3, 3}}}}}, false},
        {"one joined ahead", {{{on(1, 1), {{1, 1}, {2, 2}}}, {on(1, 2), {{2, 2}, {3, 3}}}}}, false},
        {"and pushed only the last one", {{{on(1, 1), {{1, 1}, {2, 2}}}, {on(1, 2), {{2, 2}}}}}, false},
        {"a whole page came again before others",
         {{{on(1, 1), {{1, 1}, {2, 2}}}, {on(1, 2), {{1, 1}, {2, 2}}}, {on(1, 3), {{3, 3}}}}},
         true},
        {"a whole page came in place of others",
         {{{on(1, 1, 4), {{1, 1}, {2, 2}}}, {on(1, 2, 4), {{1, 1}, {2, 2}}}}},
         true},
        {"behind the last page it came again", {{{on(1, 1), {{1, 1}, {2, 2}}}, {on(1, 2), {{1, 1}, {2, 2}}}}}, false},
        {"each page begins with the same record",
         {{{on(1, 1), {{1, 1}, {2, 2}}}, {on(1, 2), {{1, 1}, {3, 3}}}, {on(1, 3), {{1, 1}, {4, 4}}}}},
         false},
        {"only the script repeats a record",
         {{{{.list = 1, .position = 1, .elements = {5, 6}}, {{1, 1}, {2, 2}}},
           {{.list = 1, .position = 2, .elements = {7, 8}}, {{3, 3}, {1, 1}}}}},
         false},
        {"the service repeats it too",
         {{{{.list = 1, .position = 1, .elements = {5, 6}}, {{1, 1}, {2, 2}}},
           {{.list = 1, .position = 2, .elements = {7, 5}}, {{3, 3}, {1, 1}}}}},
         true},
        {"it moved only at first", {no_order, {{on(1, 1), {{1, 1}, {2, 2}}}, {on(1, 2), {{3, 3}}}}}, false},
        {"the service has no fixed order", {no_order, no_order}, true},
        {"pages were asked for at once", {{{on(1, 1)}, {on(1, 2), {{1, 1}, {2, 2}, {1, 9}}}}}, true},
        {"two lists have a record in common", {{{on(1, 1), {{1, 1}}}, {on(2, 1), {{1, 1}, {2, 2}}}}}, false},
        {"one page was asked for twice", {{{on(1, 1), {{1, 1}}}, {on(1, 1), {{1, 9}}}}}, false, 1},
        {"a page repeats a key by itself", {{{on(1, 1), {{1, 1}, {1, 2}}}, {on(1, 2), {{2, 3}, {1, 4}}}}}, false, 2},
        {"the key does not tell records apart", {wrong_key, wrong_key}, false, 1},
        {"a log of changes grows", {wrong_key, {wrong_key[0], wrong_key[1], {on(1, 3), {{2, 7}, {3, 8}}}}}, false, 3},
        {"each total is what is left",
         {{{on(1, 1, 5), {{1, 1}, {2, 2}}}, {on(1, 2, 3), {{3, 3}, {4, 4}}}, {on(1, 3, 1), {{5, 5}}}}},
         false},
        {"the total is an estimate", {estimate, estimate}, false},
        {"each total is that of a page", {{{on(1, 1, 2), {{1, 1}, {2, 2}}}, {on(1, 2, 1), {{3, 3}}}}}, false},
    };
    for (const auto& [what, readings, has_changed, same_key] : cases) {
        ListWatch lists;
        for (const auto& reading : readings) {
            if (&reading != &readings.front()) lists.read_anew();
            read(lists, reading);
        }
        EXPECT_EQ(lists.signs_of_change().has_value(), has_changed) << what;
        EXPECT_EQ(lists.same_key(), same_key) << what;
    }
}

TEST(ListWatch, FindsThePartsOfOneListByTheirRequests) {
    using Request = sandbox::HttpRequest;
    const auto page = [](const Request& request) { return ListPage::of(request, ""); };
    const Request first{"GET", "/items", R"({"per_page":100})", "null"};
    const struct {
        Request request;
        bool same_list, same_position;
    } cases[] = {
        {{"GET", "/items", R"({"per_page":100,"page":2})", "null"}, true, false},
        {{"GET", "/items?page=2&per_page=100", "null", "null"}, true, false},
        {{"GET", "/items", R"({"per_page":100,"page[offset]":"200"})", "null"}, true, false},
        {{"GET", "/items", R"({"per_page":100,"label":"new"})", "null"}, false, true},
        {{"GET", "/items", R"({"per_page":100,"start":"2024-03-01"})", "null"}, false, true},
        {{"GET", "/items", R"({"per_page":100,"after":1700000000})", "null"}, false, true},
        {{"GET", "/items/5", R"({"per_page":100})", "null"}, false, true},
    };
    for (const auto& [request, same_list, same_position] : cases) {
        EXPECT_EQ(page(request).list == page(first).list, same_list) << request.path << request.query;
        EXPECT_EQ(page(request).position == page(first).position, same_position) << request.path << request.query;
    }
    const auto search = [&](const char* body) { return page({"POST", "/search", "null", body}); };
    EXPECT_EQ(search(R"({"q":"a","paging":{"page":1}})").list, search(R"({"q":"a","paging":{"page":2}})").list);
    EXPECT_NE(search(R"({"q":"a"})").list, search(R"({"q":"b"})").list);
}

TEST(ListWatch, ReadsTheTotalThatStandsBesideTheRecords) {
    const std::pair<const char*, std::optional<std::int64_t>> cases[] = {
        {R"({"total":7,"items":[{"total":1}]})", 7},
        {R"({"items":[{"total":1}],"meta":{"totalCount":"8"}})", 8},
        {R"({"count":9,"next":null,"results":[]})", 9},
        {R"({"count":2,"items":[{"id":1},{"id":2}]})", std::nullopt},
        {R"([{"total":1}])", std::nullopt},
        {R"({"total":1})", std::nullopt},
    };
    for (const auto& [answer, total] : cases)
        EXPECT_EQ(ListPage::of({"GET", "/items", "null", "null"}, answer).total, total) << answer;
}

TEST(ListWatch, FindsTheElementsOfTheLongestList) {
    const auto elements = [](const char* answer) {
        return ListPage::of({"GET", "/items", "null", "null"}, answer).elements;
    };
    const auto plain = elements(R"([{"a":[1,2,3],"b":"],\"{"},5])");
    EXPECT_EQ(plain.size(), 2);
    EXPECT_EQ(elements(R"({"tags":["x"],"data":{"items":[{"a":[1,2,3],"b":"],\"{"},5]},"errors":[]})"), plain);
    for (const auto* answer : {"", "[]", "}]", "[\"", "[\"\\", R"({"a":1})"})
        EXPECT_EQ(elements(answer).size(), 0) << answer;
}

}  // namespace
}  // namespace tavro
