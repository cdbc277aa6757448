/*
 * Checks how stored passages and vectors follow the rows of a table. Once a definition exists,
 * writes to `notes` queue row keys, an indexer empties the queue by cutting and embedding those
 * rows, and the tests compare the queue, the passages and the search hits. `index()` uses an
 * indexer that is gone when it returns, so later writes stay queued for inspection;
 * `index_with(indexers)` leaves the fixture's own one running. A kept passage id shows that the
 * stored passage was reused, a new id that it was written again.
 */
#include "meaning/indexer.h"

#include <fmt/format.h>

#include <cmath>
#include <cstring>

#include "base/files.h"
#include "catalog/tables.h"
#include "defs/drops.h"
#include "meaning/batch.h"
#include "meaning/model.h"
#include "meaning_space.h"

namespace tavro::test {
namespace {

using testing::ElementsAre;

struct MeaningIndex : MeaningSpace {
    const std::filesystem::path model_folder = extensions_folder(store) / "semantic_search";

    // Each passage that has a vector, as "<row key>:<id>".
    std::string passages() {
        return rows(
            "SELECT coalesce(group_concat(row_key||':'||id, ' ' ORDER BY id),'') FROM _tavro_passages JOIN _tavro_vectors USING(id)");
    }
    // `body` is an SQL expression over `i`, pasted in unquoted: "'n'||i" gives row 12 the text
    // n12. Both ends count, so 10 to 109 makes 100 rows.
    void add_notes(int first, int last, const std::string& body) {
        execute(
            fmt::format("WITH RECURSIVE n(i) AS (SELECT {} UNION ALL SELECT i+1 FROM n WHERE i<{}) "
                        "INSERT INTO notes(id,body) SELECT i, {} FROM n",
                        first, last, body));
    }
    // Reads the queue, lets something happen, and saves what it read.
    void index_while(const std::function<void()>& meanwhile) {
        // Takes the work of an indexer apart, so that `meanwhile` falls between reading the rows
        // and save(), which has to notice what changed since.
        IndexBatch batch(*store_reader(store), "notes", "", 32);
        batch.set_vectors(std::vector(batch.texts().size(), std::vector<float>(32, 0.1F)));
        meanwhile();
        with_writer(store, "system", [&](db::Connection& db) { batch.save(db); });
    }
};

TEST_F(MeaningIndex, FollowsEveryWriteAndRedoesOnlyWhatChanged) {
    define();
    index();
    EXPECT_EQ(passages(), "1:1 2:2 3:3");

    // The title is not the defined text column, so row 1 is not queued. A changed key queues both
    // keys: 2 to lose its passage and 7 to get one.
    execute(
        "UPDATE notes SET title='other' WHERE id=1; UPDATE notes SET id=7 WHERE id=2; DELETE FROM notes WHERE id=3");
    EXPECT_EQ(queue(), "2,3,7");
    index();
    EXPECT_EQ(passages(), "1:1 7:4");

    // A leading blank is no part of a passage but moves it within the cell, so row 1 gets a new
    // one, 5. A blob is not text, so row 7 loses its passage.
    execute("UPDATE notes SET body=' '||body WHERE id=1; UPDATE notes SET body=x'41' WHERE id=7");
    index();
    EXPECT_EQ(passages(), "1:5");
    EXPECT_EQ(rows("SELECT count(*) FROM _tavro_vectors"), "1");

    define();
    index();
    EXPECT_EQ(passages(), "1:5");
    define({"notes", "title"});
    EXPECT_EQ(passages(), "");
    index();
    EXPECT_THAT(found(boss, "other", "text"), ElementsAre("other", "delivery"));
}

TEST_F(MeaningIndex, FindsRowsByRealNumbersOfAnyLength) {
    // 0.1+0.2 is 0.30000000000000004 and must not be taken for 0.3, so a key needs all its digits.
    // The 2,000 random keys check that what is queued still finds its row.
    execute(
        "DROP TABLE notes; CREATE TABLE notes(id REAL PRIMARY KEY, body TEXT, region TEXT);"
        "INSERT INTO notes VALUES(0.1,'a','north'),(0.1+0.2,'b','north'),(0.3,'c','north'),(5,'d','north');"
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<2000) "
        "INSERT INTO notes SELECT random()/7.0e12, NULL, 'south' FROM n");
    define();
    EXPECT_EQ(rows("SELECT count(*) FROM _tavro_meaning_dirty WHERE row_key NOT IN (SELECT id FROM notes)"), "0");
    EXPECT_EQ(rows("SELECT count(DISTINCT row_key) FROM _tavro_meaning_dirty"), "2004");
    execute("UPDATE notes SET body='e' WHERE id=0.1+0.2");
    index();
    const auto all = testing::UnorderedElementsAre("0.1", "0.30000000000000004", "0.3", "5.0");
    EXPECT_THAT(found(boss, "e"), all);

    const auto ana = person({"read"});
    // No row lies in 'west', so the Support policy shows nothing by itself. It must not take away
    // the four rows that Sales shows.
    for (const std::string team : {"Sales", "Support"}) {
        join_team(team, ana.email);
        policy(team, "team", team,
               R"({"tables":{"notes":{"rows":"region=')" + std::string(team == "Sales" ? "north" : "west") +
                   R"('","columns":{"id":"allow","body":"allow"}}}})");
    }
    EXPECT_THAT(found(ana, "e"), all);
}

TEST_F(MeaningIndex, QueuesARowOnlyWhenAColumnOfItsPassagesChanges) {
    define({"notes", "body", "who", "at"});
    index();
    execute("UPDATE notes SET body=body, who=who, at=at, region='east'");
    EXPECT_EQ(queue(), "");
    // Row 1 goes from a name to NULL and row 3 from NULL to 1, which a plain `<>` would miss
    // because it yields NULL. `rowid` is another name for the INTEGER PRIMARY KEY, so row 2 moves
    // to 9 and both keys are queued.
    execute(
        "UPDATE notes SET who=NULL WHERE id=1; UPDATE notes SET at=1 WHERE id=3; UPDATE notes SET rowid=9 WHERE id=2");
    EXPECT_EQ(queue(), "1,2,3,9");
}

TEST_F(MeaningIndex, RebuildsVectorsThatAreMissingOrOfAnotherModel) {
    define();
    index();
    // 64 bytes hold 16 floats where the small model gives 32, so row 2 has no more of a usable
    // vector than row 1.
    execute("DELETE FROM _tavro_vectors WHERE id=1; UPDATE _tavro_vectors SET vec=zeroblob(64) WHERE id=2");
    EXPECT_THAT(found(boss, "price"), ElementsAre("3"));
    define();
    index();
    EXPECT_EQ(passages(), "3:3 1:4 2:5");
}

TEST_F(MeaningIndex, KeepsARowQueuedThatChangesWhileItIsEmbedded) {
    define({"notes", "body", "who"});
    // Both rows change after they were read. If save() took them off the queue, their old content
    // would stay indexed; only row 3 is stored, as passage 1.
    index_while([&] { execute("UPDATE notes SET body='new' WHERE id=1; UPDATE notes SET who='Eve' WHERE id=2"); });
    EXPECT_EQ(queue(), "1,2");
    EXPECT_EQ(passages(), "3:1");

    index_while([&] { define({"notes", "body"}); });
    EXPECT_EQ(queue(), "1,2,3");

    index();
    define();
    // The rows were read as unchanged, but their passages have gone since.
    index_while([&] {
        define({"notes", "title"});
        define();
    });
    EXPECT_EQ(queue(), "1,2,3");
}

TEST_F(MeaningIndex, LosesNothingToADatabaseFailureAndGoesOnWithOtherTables) {
    define();
    index_with(indexers);
    // The first damage takes away the column that the definition reads, the second stops the save.
    // RAISE(FAIL) keeps what its statement has already changed, so comparing with `before` also
    // covers a save that ends halfway.
    for (
        const auto& [damage, repair] : std::vector<std::pair<std::string, std::string>>{
            {"ALTER TABLE notes RENAME body TO gone", "ALTER TABLE notes RENAME gone TO body"},
            {"CREATE TRIGGER jam BEFORE INSERT ON _tavro_passages WHEN NEW.tbl='notes' BEGIN SELECT RAISE(FAIL,'full'); END",
             "DROP TRIGGER jam"},
        }) {
        const auto notes = [&] { return rows("SELECT group_concat(id) FROM _tavro_passages WHERE tbl='notes'"); };
        const auto before = notes();
        // `people` sorts after `notes`, so the queue shrinks to "1" only if the indexer goes on
        // after `notes` has failed.
        define({"people", "name"});
        execute("UPDATE notes SET body=body||' again' WHERE id=1;" + damage);
        indexers.nudge(store);
        // The tables take their turns in the order of their names.
        EXPECT_TRUE(eventually([&] { return queue() == "1"; })) << queue();
        EXPECT_EQ(notes(), before);
        execute(repair);
        index_with(indexers);
        EXPECT_NE(notes(), before);
    }
}

TEST_F(MeaningIndex, DropsOnlyTheRowThatTheModelFailsOn) {
    // The embedding of <pad>, whose id is 1, is not a number.
    auto weights = WeightsFile::read(model_folder / "model.safetensors");
    // Offsets in a safetensors file count from the start of its data part. With 32 floats for a
    // token, the embedding of id 1 begins 32 * 4 = 128 bytes further on.
    const std::size_t start = weights.header["embeddings.word_embeddings.weight"]["data_offsets"][0];
    const float poison = std::nanf("");
    std::memcpy(weights.data.data() + start + 32 * sizeof(float), &poison, sizeof poison);
    weights.write(model_folder / "model.safetensors");

    add_notes(10, 29, "iif(i=20, 'a <pad>', 'note '||i)");
    define();
    index();
    EXPECT_EQ(rows("SELECT group_concat(id) FROM notes WHERE id NOT IN (SELECT row_key FROM _tavro_passages)"), "20");
    EXPECT_EQ(error_of([&] { search(boss, "<pad>"); }), "the model failed on a text");
}

TEST_F(MeaningIndex, TakesHugeAndBrokenCells) {
    // hex() writes two digits for a byte, so row 4 is one word of 3,000,000 letters and row 7 has
    // 4,000 * 4 + 12 = 16,012 bytes. Row 6 holds a NUL, two blanks, a byte that is not UTF-8 and a
    // character cut short. Row 5 is empty and gets no passage.
    execute(
        "INSERT INTO notes(id,body) VALUES(4, replace(hex(zeroblob(1500000)),'0','e')), (5, ''), "
        "(6, CAST(x'6100622020ff41c3' AS TEXT)), (7, replace(hex(zeroblob(2000)),'0','the ')||'the very end')");
    define();
    index();
    EXPECT_EQ(rows("SELECT group_concat(DISTINCT row_key) FROM _tavro_passages"), "1,2,3,4,6,7");
    EXPECT_THAT(found(boss, std::string("a\0b \uFFFDA\uFFFD", 11), "text", 1),
                ElementsAre(std::string("a\0b  \uFFFDA\uFFFD", 12)));
    // A passage beyond the 2,000 characters that a guarded read shows of a cell.
    const auto last = rows(
        "SELECT substr(body, (SELECT max(b0)+1 FROM _tavro_passages WHERE row_key='7')) "
        "FROM notes WHERE id=7");
    EXPECT_THAT(found(boss, last, "text", 1), ElementsAre(last));
}

TEST_F(MeaningIndex, LetsNoRowPassTheCap) {
    define();
    index();
    // 5 to 200,000 are 199,996 rows; with the three notes that makes 199,999 passages, one below
    // the cap.
    execute(
        "WITH RECURSIVE n(i) AS (SELECT 5 UNION ALL SELECT i+1 FROM n WHERE i<200000) "
        "INSERT INTO _tavro_passages(tbl,row_key,col,seq) SELECT 'other','','',0 FROM n");
    EXPECT_EQ(extension_meaning_status({store, boss})["capped"], false);
    execute(
        "INSERT INTO notes(id,body) VALUES(4,'fits'),(5,'one too many');"
        "UPDATE notes SET body='Ann: one'||char(10)||'Bob: two'||char(10)||'Cy: three' WHERE id=1");
    // Row 1 needs two more places and finds one, so it keeps its old passage. Row 4 takes the
    // place and row 5 gets none, yet the queue still empties.
    index();
    EXPECT_EQ(passages(), "1:1 2:2 3:3 4:200000");
    EXPECT_EQ(extension_meaning_status({store, boss})["capped"], true);

    // Each deleted row makes room for one passage. The first note needs two more than it has.
    const auto left_after = [&](const char* deletion) {
        execute(deletion);
        indexers.nudge(store);
        // An empty queue is not enough to wait for, as rows that the cap left out may still have
        // to be tried. has_room_for_more() can be false while a place is free, if that place is
        // too little for them.
        EXPECT_TRUE(eventually([&] { return queue().empty() && !has_room_for_more(*store_reader(store)); }));
        return passages();
    };
    EXPECT_EQ(left_after("DELETE FROM notes WHERE id=2"), "1:1 3:3 4:200000 5:200001");
    EXPECT_EQ(left_after("DELETE FROM notes WHERE id=3"), "1:1 4:200000 5:200001");
    EXPECT_EQ(extension_meaning_status({store, boss})["capped"], true) << "there is room, but not enough";
    EXPECT_EQ(left_after("DELETE FROM notes WHERE id=4"), "5:200001 1:200002 1:200003 1:200004");
    EXPECT_EQ(left_after("DELETE FROM notes WHERE id=5"), "1:200002 1:200003 1:200004");
    EXPECT_EQ(extension_meaning_status({store, boss})["capped"], false);
}

TEST_F(MeaningIndex, TakesInWhatTheCapLeftOutOnceOthersMakeRoom) {
    execute(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<200000) "
        "INSERT INTO _tavro_passages(tbl,row_key,col,seq) SELECT 'other','','',0 FROM n");
    add_notes(10, 109, "'n'||i");
    define();
    index();
    EXPECT_EQ(passages(), "");
    with_writer(store, "system", [](db::Connection& db) { forget_meaning_definition(db, "other"); });
    indexers.nudge(store);
    // The 3 notes of the fixture and the 100 added ones make 103. The rows of 'other' share the
    // key '' and would make it 104 if they were still there.
    EXPECT_TRUE(eventually([&] { return rows("SELECT count(DISTINCT row_key) FROM _tavro_passages") == "103"; }));
}

TEST_F(MeaningIndex, KeepsItsVectorsInStepWithManyRows) {
    add_notes(10, 2500, "'n'||i");
    define();
    index();
    // This cache belongs to `indexers`, while index() writes through a passing indexer, so the
    // cache has to notice changes that another one made.
    auto& cache = indexers.of(store)->vectors();
    const auto ids = [&] {
        std::string ids;
        for (const auto& [score, id] : cache.scores(store, "notes", std::vector<float>(32)))
            ids += fmt::format("{},", id);
        return ids;
    };
    const auto stored_ids = [&] {
        return rows("SELECT group_concat(id, ',' ORDER BY row_key)||',' FROM _tavro_passages");
    };
    EXPECT_EQ(ids(), stored_ids());
    execute("UPDATE notes SET body='a new text' WHERE id=1000; DELETE FROM notes WHERE id IN (11, 999)");
    index();
    EXPECT_EQ(ids(), stored_ids());
    for (const auto& [text, key] : {std::pair{"a new text", "1000"}, {"n12", "12"}, {"n2345", "2345"}})
        EXPECT_THAT(found(boss, text, "row_key", 1), ElementsAre(key));
    EXPECT_TRUE(indexers.free_unused_vectors({}));
    EXPECT_FALSE(indexers.free_unused_vectors({}));
    EXPECT_EQ(ids(), stored_ids());
}

TEST_F(MeaningIndex, GoesWithItsTable) {
    define();
    index();
    execute("UPDATE notes SET body='new'");
    table_drop({store, full_person()}, "notes");
    for (const std::string table : {"meaning", "passages", "vectors", "meaning_dirty"})
        EXPECT_EQ(rows("SELECT count(*) FROM _tavro_" + table), "0") << table;
}

TEST_F(MeaningIndex, LeavesTheHistoryTriggersOfATableWithASimilarName) {
    // The two kinds of trigger differ in one character, `_mh_notes_mq_u` against `_mh_notes_mq:u`,
    // so clearing or matching by prefix would mix them up.
    execute(
        "CREATE TABLE notes_mq(id INTEGER PRIMARY KEY, a);"
        "CREATE TRIGGER _mh_notes_mq_u AFTER UPDATE ON notes_mq BEGIN SELECT 1; END");
    define();
    EXPECT_EQ(rows("SELECT group_concat(name, ' ') FROM sqlite_master WHERE type='trigger' AND name LIKE '_mh_notes%'"),
              "_mh_notes_mq_u _mh_notes_mq:i _mh_notes_mq:u _mh_notes_mq:d");
}

TEST_F(MeaningIndex, TriesADamagedModelAgainOnlyAfterAToolCall) {
    with_writer(store, "system", [](db::Connection& db) {
        save_meaning_definition(db, {.table = "notes", .text_column = "body", .key_column = "id"}, "system");
    });
    const auto config = read_file(model_folder / "config.json");
    write_file(model_folder / "config.json", "{");
    EXPECT_THAT(error_of([&] { search(boss, "price"); }), testing::StartsWith("the model cannot be loaded (config)"));

    write_file(model_folder / "config.json", config);
    // watch() alone must not bring a new try with the mended model. That nothing happens can only
    // be given time, here 200 ms; the nudge in index_with() then starts the retry.
    indexers.watch(store);
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_EQ(queue(), "1,2,3");
    index_with(indexers);
}

}  // namespace
}  // namespace tavro::test
