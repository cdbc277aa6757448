#pragma once

#include <gmock/gmock.h>

#include "meaning/tools.h"
#include "support/eventually.h"
#include "support/model_files.h"
#include "support/policy_space.h"

namespace tavro::test {

// A workspace with the small model and a table of notes, which is not indexed yet.
struct MeaningSpace : testing::Test, PolicySpace {
    using Texts = std::vector<std::string>;
    const Person boss = {.email = "boss@example.com", .rights = {"read", "schema"}};
    Indexers indexers{std::stop_token()};

    explicit MeaningSpace(StoreHooks hooks = {}) : PolicySpace(std::move(hooks)) {
        install_small_model(store);
        execute(R"(
            CREATE TABLE notes(id INTEGER PRIMARY KEY, body TEXT, title TEXT, who TEXT, at INTEGER, region TEXT);
            INSERT INTO _tavro_tables(name,kind) VALUES('notes','table');
            INSERT INTO notes VALUES(1,'the invoice was paid late','invoice','Ada Byron',905,'north'),
                                    (2,'la livraison est retardée','delivery','Bo Chen',910,'south'),
                                    (3,'we agreed to lower the price','price',NULL,NULL,'north');)");
    }

    // The keys that are queued, joined by commas.
    std::string queue() {
        return rows("SELECT coalesce(group_concat(row_key ORDER BY row_key),'') FROM _tavro_meaning_dirty");
    }

    Json define(const MeaningColumns& columns = {"notes", "body"}) {
        return extension_meaning_define(indexers, {store, boss}, columns);
    }
    void index_with(Indexers& running) {
        running.nudge(store);
        ASSERT_TRUE(eventually([&] { return queue().empty(); })) << queue();
    }
    // With an indexer that is gone afterwards, so that the rows which the test writes next stay queued.
    void index() {
        Indexers passing{std::stop_token()};
        index_with(passing);
    }

    Json search(const Person& who, const std::string& text, std::optional<std::int64_t> k = {}) {
        return extension_meaning_passage_search(indexers, {store, who}, {.table = "notes", .text = text, .k = k});
    }
    // One member of each hit, best first.
    Texts found(const Person& who, const std::string& text, const char* member = "row_key", std::int64_t k = 50) {
        const Json answer = search(who, text, k);
        Texts values;
        for (const auto& hit : answer["passages"])
            values.push_back(hit[member].is_string() ? hit[member].get<std::string>() : json_text(hit[member]));
        return values;
    }
};

}  // namespace tavro::test
