#include "transforms/stream_transforms.h"

#include <gmock/gmock.h>

#include "support/space.h"

namespace tavro {
namespace {

Json stream_with(const char* transform) {
    Json stream = *parse_json(R"({"key_columns": ["id"], "incremental": {"cursor_field": "meta.changed"},
        "mapping": {"id": "id", "email": "contact.email", "name": "name", "changed": "meta.changed"}})");
    stream["transform"] = *parse_json(transform);
    return stream;
}

std::vector<StreamTransform> transforms_of(const Json& stream) {
    return validate_stream_transforms(read_stream("crm", stream));
}

TEST(StreamTransforms, RewriteColumnsThatAreNothingButData) {
    const auto transforms = transforms_of(stream_with(
        R"({"email": "anonymization.pseudonym", "name": {"name": "anonymization.keep_first", "args": [2]}})"));
    ASSERT_EQ(transforms.size(), 2u);
    EXPECT_EQ(transforms[0].column, "email");
    EXPECT_EQ(transforms[1].found.transform.name, "keep_first");
    EXPECT_EQ(transforms[1].arguments, std::vector<std::int64_t>{2});
    EXPECT_TRUE(transforms_of(Json::object()).empty());

    const std::pair<const char*, const char*> refusals[] = {
        {R"({"email": "x_mine"})", "has the `fetch` hook"},
        {R"({"email": "anonymization.keep_first"})", "takes 1 integer argument(s)"},
        {R"({"id": "anonymization.pseudonym"})", "part of the key"},
        {R"({"changed": "anonymization.month_only"})", "holds the cursor"},
        {R"({"phone": "anonymization.pseudonym"})", "not in the mapping"},
        {R"(["email"])", "names columns"},
    };
    for (const auto& [transform, refusal] : refusals)
        EXPECT_THAT(test::error_of([&] { transforms_of(stream_with(transform)); }), testing::HasSubstr(refusal))
            << transform;
}

TEST(StreamTransforms, NeverStandBesideClearValues) {
    auto stream = stream_with(R"({"email": "anonymization.pseudonym"})");
    stream["raw"] = true;
    EXPECT_THAT(test::error_of([&] { transforms_of(stream); }), testing::HasSubstr("`raw`"));
    stream["raw"] = false;
    stream["write"] = Json::object();
    EXPECT_THAT(test::error_of([&] { transforms_of(stream); }), testing::HasSubstr("`write`"));
}

}  // namespace
}  // namespace tavro
