/*
 * Stores four views with different recorded sources and checks which of them with_hidden_copies
 * adds to the names hidden from a person.
 */
#include "policy/hidden_copies.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/space.h"

namespace tavro {
namespace {

using testing::Contains;
using testing::IsSupersetOf;
using testing::Not;

TEST(HiddenCopies, AreThePersistedViewsOfHiddenTables) {
    test::Space space;
    // Empty versions, {}, name no source, so 'other' stays visible. NULL tells nothing of the
    // sources, so 'unknown' is hidden as soon as orders is.
    space.execute(
        "INSERT INTO _tavro_matviews(name,sql,versions) VALUES('copy','','{\"orders\":0}'),"
        "('log','','{\"_tavro_history\":null}'),('unknown','',NULL),('other','','{}')");
    auto db = store_reader(space.store);
    EXPECT_TRUE(with_hidden_copies(*db, test::person({"read"})).hidden.empty());
    for (const char* entry : {"orders", "orders.amount", "ORDERS"}) {
        const auto hidden = with_hidden_copies(*db, test::person({"read"}, {entry})).hidden;
        EXPECT_THAT(hidden, IsSupersetOf({"copy", "_tavro_mv_copy", "log", "unknown"})) << entry;
        EXPECT_THAT(hidden, Not(Contains("other")));
    }
    EXPECT_THAT(with_hidden_copies(*db, test::person({"read"}, {"other"})).hidden, Not(Contains("copy")));
}

}  // namespace
}  // namespace tavro
