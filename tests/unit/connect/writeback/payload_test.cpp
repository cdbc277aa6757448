#include "outbox/payload.h"

#include <gtest/gtest.h>

namespace tavro::test {
namespace {

// Entries wait for days, so the next version of the program must read what this one stored.
TEST(OutboxPayload, KeepsItsStoredForm) {
    const std::string stored =
        R"({"values":{"name":"Ann","size":3},"changes":{"name":{"old":null,"new":"Ann"},"size":{"old":1,"new":3}},)"
        R"("provider_id":"a","base":{"source_updated_at":"monday","hash":"x"},)"
        R"("tried":{"values":{"name":"Ann"},"changes":{"name":{"old":null,"new":"Ann"}}},"deferred":["size"],)"
        R"("superseded":{"size":[1,2]},"provider":{"name":"Ada"},)"
        R"("provider_base":{"source_updated_at":"tuesday","hash":null}})";
    const auto payload = parse_payload(stored);
    EXPECT_EQ(payload.text(), stored);
    EXPECT_EQ(json_text(payload.to_send().changes.after), R"({"name":"Ann"})");
    EXPECT_EQ(json_text(payload.theirs->version.columns()), R"({"_source_hash":null,"_source_updated_at":"tuesday"})");

    // A create, as it was stored at a try.
    const auto created = parse_payload(R"({"values":{},"tried":{"values":{},"changes":null}})");
    EXPECT_EQ(created.text(), R"({"values":{},"tried":{"values":{}}})");
    EXPECT_EQ(parse_payload("damaged").text(), R"({"values":{}})");
}

}  // namespace
}  // namespace tavro::test
