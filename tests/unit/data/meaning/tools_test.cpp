/*
 * Checks the tools that define, report and search passages by meaning, above all what each caller
 * may learn from them. Most tests define `notes`, index it and search as `boss`, who sees
 * everything, or as a person with hidden columns or a team policy. Rows changed after index() stay
 * queued, which lets the tests set stored passages against newer cells. Refusals are compared by
 * their text, because their wording and their order are part of what a caller can observe.
 */
#include "base/text.h"
#include "meaning/indexer.h"
#include "meaning_space.h"
#include "policy/masks.h"

namespace tavro::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;
using testing::UnorderedElementsAre;

// The mask "cards.starred" changes the middle of a text and keeps its length.
StoreHooks with_card_mask() {
    const auto install = [](Store&, db::Connection& db) {
        // "4242" and "****" are equally long, so the length of a masked text does not give the
        // change away.
        db.define(mask_function_name("cards.starred"), 1, db::Purity::deterministic,
                  [](db::Call& call) { call.result(replace_all(call.text(0), "4242", "****")); });
    };
    return {.script_masks = std::make_shared<ScriptMasks>(ScriptMasks{{{"cards.starred", 0}}, install})};
}

struct MeaningTools : MeaningSpace {
    // The mask has to be handed over here, because the fixture's base takes its hooks at
    // construction.
    MeaningTools() : MeaningSpace(with_card_mask()) {}

    const Person ana = person({"read", "schema"});

    // Binds ana, and her alone.
    void limit_ana(const std::string& notes) {
        // OR IGNORE lets a test call this again with another policy while ana stays a member.
        execute("INSERT OR IGNORE INTO _tavro_team_members(team,email) VALUES('Sales','ana@example.com')");
        policy("sales", "team", "Sales", R"({"tables":{"notes":)" + notes + "}}");
    }
};

TEST_F(MeaningTools, AnswerInTheirFixedForms) {
    EXPECT_EQ(json_text(define({"notes", "body", "", "at"})),
              R"({"table":"notes","text_column":"body","speaker_column":null,"time_column":"at",)"
              R"("indexing":"in the background: extension_meaning_status shows what is pending"})");
    EXPECT_EQ(rows("SELECT actor||' '||summary FROM _tavro_audit WHERE tool='extension_meaning_define'"),
              "boss@example.com notes");
    // Nothing is indexed yet: the search answers with an empty list and the 3 pending rows instead
    // of failing, and shows 8 as the default for k.
    EXPECT_EQ(json_text(search(boss, "price")), R"({"installed":true,"passages":[],"k":8,"pending":3})");
    index_with(indexers);
    // Without the stop, the running indexer could take row 4 off the queue before the status is
    // read.
    indexers.of(store)->stop();
    execute("INSERT INTO notes(id) VALUES(4)");
    EXPECT_EQ(json_text(extension_meaning_status({store, boss})),
              R"({"installed":true,"runtime":"onednn: paraphrase-multilingual-MiniLM-L12-v2","definitions":[)"
              R"({"table":"notes","text_column":"body","passages":3,"pending":1}],)"
              R"("passages":3,"pending":1,"cap":200000,"capped":false})");
    // A k of 0 is raised to 1, as 100 is lowered to 50 below. The blanks around the query are
    // dropped, so it equals the text of row 2 and scores 1.0; `t_start` is the number from the
    // column `at`.
    EXPECT_EQ(json_text(search(boss, " la livraison est retardée\n", 0)),
              R"({"installed":true,"passages":[{"table":"notes","row_key":"2","column":"body",)"
              R"("text":"la livraison est retardée","speaker":null,"t_start":910,"score":1.0,)"
              R"("link":{"table":"notes","row_key":"2"}}],"k":1,"pending":1})");
    EXPECT_EQ(search(boss, "price", 100)["k"], 50);
}

TEST_F(MeaningTools, OfferTheExtensionWhereItIsNotInstalled) {
    std::filesystem::remove(extensions_folder(store) / kMeaningExtension / "model.safetensors");
    // "no name" is not a valid table name either, so getting the offer shows that the installation
    // is checked first.
    const auto offer = error_of([&] { define({"no name"}); });
    EXPECT_THAT(offer, StartsWith("Search by meaning is not installed. A person installs it"));
    EXPECT_EQ(extension_meaning_status({store, boss}),
              Json({{"installed", false},
                    {"runtime", "onednn: paraphrase-multilingual-MiniLM-L12-v2"},
                    {"offer", offer},
                    {"definitions", Json::array()}}));
    EXPECT_EQ(extension_meaning_passage_search(indexers, {store, boss}, {.table = "no name", .text = "price"}),
              Json({{"installed", false}, {"offer", offer}, {"passages", Json::array()}}));
}

TEST_F(MeaningTools, RefuseWhatCannotBeDefined) {
    const std::string names =
        "`table`, `text_column`, `speaker_column`, `time_column` are names of the table and its columns";
    // The form of the names is checked before the tables are looked up, and the primary key last.
    // A system table gets the same answer as one that does not exist.
    for (const auto& [columns, refusal] : std::vector<std::pair<MeaningColumns, std::string>>{
             {{"notes", ""}, names},
             {{"no-tes", "body"}, names},
             {{"notes", "body", "", "a\"t"}, names},
             {{std::string(65, 'n'), "body"}, names},
             {{"Nothing", "body"}, "unknown table or column 'Nothing'"},
             {{"late_orders", "total"}, "unknown table or column 'late_orders'"},
             {{"_tavro_people", "email"}, "unknown table or column '_tavro_people'"},
             {{"notes", "body", "speaker", "time"}, "unknown table or column 'notes.speaker'"},
             {{"owners", "email"},
              "'owners' needs a single-column primary key to be searched by meaning (rows are found again by it)"},
         })
        EXPECT_EQ(error_of([&] { define(columns); }), refusal);

    const auto refusal_for = [&](const Person& who) {
        return error_of([&] { extension_meaning_define(indexers, {store, who}, {"notes", "body", "who"}); });
    };
    EXPECT_THAT(refusal_for(person({"read"})), StartsWith("right 'schema' missing"));
    // The key column counts too: hiding `id` alone is enough for a refusal.
    for (const char* hidden : {"notes", "notes.body", "notes.id", "notes.who"})
        EXPECT_THAT(refusal_for(person({"read", "schema"}, {hidden})), StartsWith("refused: ")) << hidden;
    // A column that the policy leaves out is reported like one that does not exist.
    limit_ana(R"({"columns":{"id":"allow","body":"allow"}})");
    EXPECT_EQ(refusal_for(ana), "unknown table or column 'notes.who'");
    EXPECT_EQ(rows("SELECT count(*) FROM _tavro_meaning"), "0");
}

TEST_F(MeaningTools, CheckASearchInOrder) {
    const std::string text = "`text`: what to look for, 1 to 2000 characters";
    const auto refusal = [&](const Person& who, const PassageQuery& query) {
        return error_of([&] { extension_meaning_passage_search(indexers, {store, who}, query); });
    };
    const auto accents = [](std::size_t count) { return replace_all(std::string(count, 'e'), "e", "é"); };
    // Each query below gets one check further than those before it: right, mode, text, table name,
    // read rights, definition. Several also break a later rule, so the message tells which check
    // came first.
    EXPECT_THAT(refusal(person({}), {.mode = "keyword"}), StartsWith("right 'read' missing"));
    EXPECT_EQ(refusal(ana, {.mode = ""}), "only mode 'meaning' exists: keyword and hybrid search are not available");
    EXPECT_EQ(refusal(ana, {.text = " \u00A0", .mode = "meaning"}), text);
    // The limit counts characters: 2,001 accents are refused, while 2,000 pass and fail only on
    // the table name, though they take 4,000 bytes.
    EXPECT_EQ(refusal(ana, {.text = accents(2001)}), text);
    EXPECT_EQ(refusal(ana, {.table = "a b", .text = accents(2000)}), "unknown table or column 'a b'");
    EXPECT_THAT(refusal(person({"read"}, {"notes"}), {"notes", "price"}), StartsWith("refused: "));
    EXPECT_EQ(refusal(person({"read"}, {"notes.who"}), {"notes", "price"}),
              "no search by meaning is defined on 'notes': call extension_meaning_define first");
}

TEST_F(MeaningTools, ShowNoStaleOrDamagedPassageAndKeepTiesInOrder) {
    execute("INSERT INTO notes(id,body) VALUES(4,'a'),(5,'b'),(6,'c')");
    define();
    index();
    // Rows 4 to 6 share one vector and so tie. Passage 3 gets 32 floats of the bytes 00 00 C0 7F,
    // which is NaN in little-endian order. Row 1 changes without changing its length, and row 2
    // becomes shorter than its passage, so a check of the bounds alone would still show row 1.
    execute(
        "UPDATE _tavro_vectors SET vec=(SELECT vec FROM _tavro_vectors WHERE id=5) WHERE id IN (4,6);"
        "UPDATE _tavro_vectors SET vec=unhex(replace(hex(zeroblob(32)),'00','0000C07F')) WHERE id=3;"
        "UPDATE notes SET body='the invoice was paid soon' WHERE id=1; UPDATE notes SET body='la' WHERE id=2");
    EXPECT_THAT(found(boss, "b"), ElementsAre("4", "5", "6"));
}

TEST_F(MeaningTools, TakeSpeakerAndTimeFromATranscript) {
    execute("INSERT INTO notes(id,body) VALUES(4,'[00:01] Ann: Good morning'||char(10)||'Bob: Hi')");
    define();
    index();
    const auto hit = search(boss, "Good morning")["passages"][0];
    EXPECT_EQ(Json::array({hit["text"], hit["speaker"], hit["t_start"]}), Json({"Good morning", "Ann", "00:01"}));
    EXPECT_THAT(found(boss, "Hi", "speaker", 1), ElementsAre("Bob"));

    // A row whose speaker column is empty has them in its text all the same.
    define({"notes", "body", "who", "at"});
    for (const auto* empty : {"NULL", "''"}) {
        execute(std::string("UPDATE notes SET who=") + empty);
        index();
        EXPECT_THAT(found(boss, "Good morning", "speaker", 1), ElementsAre("Ann")) << empty;
    }
    EXPECT_THAT(found(person({"read"}, {"notes.who"}), "Good morning", "t_start", 1), ElementsAre("00:01"));
    define();
    index();

    // "Good morning" keeps its text and its place, but the speaker stored with it is no longer in
    // the cell. That passage must go, while Bob's and those of rows 1 to 3 stay.
    execute("UPDATE notes SET body=replace(body,'Ann','Xxx')");
    EXPECT_THAT(found(boss, "Good morning", "speaker"), UnorderedElementsAre("Bob", "null", "null", "null"));
}

TEST_F(MeaningTools, FindTheFewRowsThatAPolicyShowsAmongMany) {
    execute(
        "WITH RECURSIVE n(i) AS (SELECT 10 UNION ALL SELECT i+1 FROM n WHERE i<700) "
        "INSERT INTO notes(id,body,region) SELECT i, 'secret', 'south' FROM n");
    define();
    index();
    limit_ana(R"({"rows":"region='north'","columns":{"id":"allow","body":"allow"}})");
    // The 691 rows from 10 to 700 match the query better than rows 1 and 3. Picking the best two
    // first and applying the policy afterwards would leave ana with nothing.
    EXPECT_THAT(found(ana, "secret", "row_key", 2), UnorderedElementsAre("1", "3"));
}

TEST_F(MeaningTools, ShowNothingOfAHiddenOrMaskedColumn) {
    define({"notes", "body", "who", "at"});
    index();
    const std::string text = "the invoice was paid late";
    EXPECT_THAT(found(ana, text, "speaker", 1), ElementsAre("Ada Byron"));
    // A hidden speaker only blanks its field, whereas a hidden text column refuses the whole
    // search and also removes the definition from the status.
    EXPECT_THAT(found(person({"read"}, {"notes.who"}), text, "speaker", 1), ElementsAre("null"));
    const auto blind = person({"read"}, {"notes.body"});
    EXPECT_THAT(error_of([&] { search(blind, text); }), StartsWith("refused: "));
    EXPECT_THAT(extension_meaning_status({store, blind})["definitions"], IsEmpty());

    // `who` comes back masked, as "A." for "Ada Byron". `at` is not listed and therefore hidden,
    // so `t_start` is null.
    limit_ana(R"({"columns":{"id":"allow","body":"allow","who":{"mask":"initial"}}})");
    EXPECT_THAT(found(ana, text, "speaker", 1), ElementsAre("A."));
    EXPECT_THAT(found(ana, text, "t_start", 1), ElementsAre("null"));

    limit_ana(R"({"columns":{"id":"allow"}})");
    EXPECT_EQ(error_of([&] { search(ana, text); }),
              "refused: searching 'notes' by meaning needs a column that is not in your read rights");
    EXPECT_EQ(extension_meaning_status({store, ana})["passages"], 0);
}

TEST_F(MeaningTools, DoNotTellByTheOrderOfEqualTextsWhichRowWasChangedInAHiddenColumn) {
    execute("UPDATE notes SET body='b'");
    define({"notes", "body", "who"});
    index();
    // Row 1 is indexed again, so its passage can get a later id than those of rows 2 and 3.
    // Ordering ties by id would move it to the end and tell someone who may not read `who` that it
    // changed.
    execute("UPDATE notes SET who='Eva' WHERE id=1");
    index();
    const auto blind = person({"read"}, {"notes.who"});
    EXPECT_THAT(found(blind, "b"), ElementsAre("1", "2", "3"));
    EXPECT_THAT(found(blind, "b", "row_key", 1), ElementsAre("1"));
}

// "A." is its own initial, so the masked text is the stored one.
TEST_F(MeaningTools, ShowNoPassageOfAMaskedTextEvenWhereTheMaskKeepsItsEnds) {
    execute("INSERT INTO notes(id,body) VALUES(4,'A.')");
    define();
    index();
    limit_ana(R"({"columns":{"id":"allow","body":{"mask":"initial"}}})");
    // Comparing the masked text with the stored one would let this row through, so the mask itself
    // has to rule it out.
    EXPECT_THAT(found(ana, "A."), IsEmpty());
}

TEST_F(MeaningTools, ShowOnlyThePlainRowsWhereOneTeamAllowsTheTextAndAnotherMasksIt) {
    const std::string padding(45, '.');
    // The mask changes only the middle of these 101 characters, so neither the length nor the two
    // ends show that row 2 is masked.
    execute("UPDATE notes SET body='" + padding + " card 4242 " + padding + "'");
    define();
    index();
    limit_ana(R"({"rows":"region='north'","columns":{"id":"allow","body":"allow"}})");
    join_team("Support", ana.email);
    // Support covers all rows, but gives the text masked in the first case and not at all in the
    // second. Only rows 1 and 3, which Sales shows plainly, may be found.
    for (const std::string columns : {R"({"id":"allow","body":{"mask":"cards.starred"}})", R"({"title":"allow"})"}) {
        policy("support", "team", "Support", R"({"tables":{"notes":{"columns":)" + columns + "}}}");
        EXPECT_THAT(found(ana, "card"), UnorderedElementsAre("1", "3")) << columns;
    }
}

}  // namespace
}  // namespace tavro::test
