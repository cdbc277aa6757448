/*
 * Checks which writers may change a sealed table and what the others are told. The fixture fills
 * the catalogue with tables in different states of ownership, sealing and write-back, and each
 * test asks the guard about a writer, a table and an action. Every question opens a new reader, so
 * a test can alter the catalogue between two questions and see the effect.
 */
#include "seal/seal_guard.h"

#include <gmock/gmock.h>

#include "support/space.h"

namespace tavro {
namespace {

using test::Space;
using testing::HasSubstr;

class SealGuards : public testing::Test {
  protected:
    SealGuards() {
        with_writer(space.store, "x", [](db::Connection& db) {
            // The rows differ in one point at a time. Contacts has equal hashes, leads has a hash
            // other than the approved one, calls is switched off and deals has no write-back row.
            // Old is detached although its write-back is on, lost is sealed without an owner,
            // legacy has an owner but no seal, and free has neither.
            db.batch(R"sql(
INSERT INTO _tavro_tables(name, kind, owner, sealed_at, detached_at) VALUES
    ('deals', 'table', 'connector:crm/deals', 'now', NULL), ('contacts', 'table', 'connector:crm/contacts', 'now', NULL),
    ('leads', 'table', 'connector:crm/leads', 'now', NULL), ('calls', 'table', 'connector:crm/calls', 'now', NULL),
    ('sales', 'table', 'import:monthly', 'now', NULL), ('old', 'table', 'detached:crm/old', 'now', 'now'),
    ('lost', 'table', NULL, 'now', NULL), ('legacy', 'table', 'connector:crm/legacy', NULL, NULL),
    ('free', 'table', NULL, NULL, NULL);
INSERT INTO _tavro_writeback(connector, stream, state, hash, approved_hash) VALUES
    ('crm', 'contacts', 'on', 'a', 'a'), ('crm', 'leads', 'on', 'b', 'a'), ('crm', 'calls', 'off', 'a', NULL),
    ('crm', 'old', 'on', 'a', 'a'))sql");
        });
    }

    std::string refusal(std::optional<std::string> writer, std::string_view table, std::string_view action,
                        bool may_push = false) {
        // Without a writer the question is that of a person, and no refusal comes back as empty
        // text.
        auto db = store_reader(space);
        return seal_guard(*db, std::move(writer), may_push).refusal(table, action).value_or("");
    }

    Space space;
};

TEST_F(SealGuards, OnlyTheOwnerWritesASealedTable) {
    EXPECT_EQ(refusal("connector:crm/deals", "deals", "INSERT"), "");
    EXPECT_EQ(refusal("import:monthly", "sales", "import"), "");
    // The joined text is empty only if all three are allowed. Legacy shows that an owner without a
    // seal closes nothing, and unknown that a table outside the catalogue is not refused.
    EXPECT_EQ(refusal({}, "free", "INSERT") + refusal({}, "legacy", "INSERT") + refusal({}, "unknown", "INSERT"), "");
    // Sharing the connector crm is not enough: the stream has to match as well.
    EXPECT_THAT(refusal("connector:crm/other", "deals", "connector write"),
                HasSubstr("'deals' is a sealed table owned by connector:crm/deals: only the stream crm/deals writes"));
    // The table is found regardless of case, and the message uses the name as stored.
    EXPECT_THAT(refusal({}, "DEALS", "INSERT"), HasSubstr("refused (INSERT): 'deals' is a sealed table"));
    EXPECT_EQ(
        refusal({}, "sales", "table_upsert"),
        "refused (table_upsert): 'sales' belongs to import:monthly (the import recipe 'monthly'): only that recipe "
        "loads it. Import with `import_run(recipe='monthly')`, or create a plain table (or a master view over it) for "
        "your own data. `import_recipe_save(name='monthly', remove=true)` takes the recipe away, and the table is open to "
        "all again.");
    // Even the writer that equals the stored owner is refused once the table is detached.
    EXPECT_THAT(refusal("detached:crm/old", "old", "UPDATE"),
                HasSubstr("read-only archive of the detached tool crm/old"));
    EXPECT_THAT(refusal("", "lost", "INSERT"), HasSubstr("'lost' is a sealed table owned by : only its owner"));
}

TEST_F(SealGuards, PeopleReachAStreamTableThroughAnEnabledWriteBackOnly) {
    // Passes because the write-back is on, the hash equals the approved one and the caller may
    // push. The next check drops only the last of these.
    EXPECT_EQ(refusal({}, "contacts", "INSERT", true), "");
    EXPECT_THAT(refusal({}, "contacts", "INSERT"),
                HasSubstr("is written back to crm.contacts: that needs the right 'push'"));
    // The same table and right that let an INSERT through do not allow a DELETE.
    EXPECT_THAT(refusal({}, "contacts", "DELETE", true), HasSubstr("would not delete the record at the provider"));
    EXPECT_THAT(refusal({}, "leads", "UPDATE", true), HasSubstr("changed after a person approved it"));
    EXPECT_THAT(refusal({}, "calls", "UPDATE", true), HasSubstr("write-back is off for crm.calls"));
    // Its write-back is on with matching hashes, so this shows that detachment is decisive.
    EXPECT_THAT(refusal({}, "old", "UPDATE", true), HasSubstr("read-only archive"));
    // The hashes of leads still differ, yet the answer is now about the state, so the state is
    // judged before the hash.
    with_writer(space.store, "x", [](db::Connection& db) { db.run("UPDATE _tavro_writeback SET state='requested'"); });
    EXPECT_THAT(refusal({}, "leads", "UPDATE", true), HasSubstr("requested but not enabled yet"));
}

TEST_F(SealGuards, AnUnreadableCatalogueIsAnError) {
    with_writer(space.store, "x", [](db::Connection& db) { db.batch("DROP TABLE _tavro_writeback"); });
    // Free would be writable with a complete catalogue. A failed lookup must throw, since treating
    // it as "no refusal" would open sealed tables too.
    EXPECT_THROW(refusal({}, "free", "INSERT"), db::Error);
}

}  // namespace
}  // namespace tavro
