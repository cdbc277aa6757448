/*
 * Runs the masks both as C++ code and as the SQL functions that install_policy_functions
 * registers, and expects the same value from both ways. mask_call writes the SQL for the second
 * one. mask_output_fits is tested from two sides: it has to accept what a mask made and refuse
 * what the mask could not have made.
 */
#include "policy/masks.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/space.h"

namespace tavro {
namespace {

using db::Value;

struct MaskCase {
    Mask mask;
    Value value;
    Value masked;
};

// Arguments out of range are pulled in: email_prefix takes 0 as 1 and 25 as 10, phone_last takes 9
// as 4, bucket takes 0 as 1. Buckets round down, so -7.5 gives -8; at the smallest int64 the next
// multiple of 10 below does not fit, and the one above is given. A double too large for an
// integer, 1e300, stays a double. Input that a mask cannot read gives NULL and not the value
// itself.
const std::vector<MaskCase> kMaskCases = {
    {{"first_name_only", {}}, "alpha beta gamma", "alpha"},
    {{"first_name_only", {}}, "\t alpha", "alpha"},
    {{"first_name_only", {}}, "alpha\u00a0beta", "alpha"},
    {{"first_name_only", {}}, "\u3000山田\u3000太郎", "山田"},
    {{"first_name_only", {}}, "   ", nullptr},
    {{"initial", {}}, " \u00a0émile ", "É."},
    {{"initial", {}}, "ßen", "SS."},
    {{"initial", {}}, " ", nullptr},
    {{"email_prefix", {3}}, "a.b.c@example.com", "a.b@…"},
    {{"email_prefix", {0}}, "abc@example.com", "a@…"},
    {{"email_prefix", {25}}, "abcdefghijklmn", "abcdefghij@…"},
    {{"phone_last", {2}}, "12-34-56", "…56"},
    {{"phone_last", {9}}, "12-34-56", "…3456"},
    {{"phone_last", {2}}, "none", nullptr},
    {{"year_only", {}}, " 2024-03-01", "2024"},
    {{"year_only", {}}, "03/01/2024", nullptr},
    {{"year_only", {}}, std::int64_t{1987}, "1987"},
    {{"bucket", {100}}, " 1234,5 ", std::int64_t{1200}},
    {{"bucket", {0}}, 7.9, std::int64_t{7}},
    {{"bucket", {1}}, -7.5, std::int64_t{-8}},
    {{"bucket", {10}}, "many", nullptr},
    {{"bucket", {10}}, "inf", nullptr},
    {{"bucket", {1}}, 1e300, 1e300},
    {{"bucket", {10}}, std::int64_t{9007199254740993}, std::int64_t{9007199254740990}},
    {{"bucket", {10}}, std::numeric_limits<std::int64_t>::min(), std::int64_t{-9223372036854775800}},

    {{"redact_known", {}}, "x", nullptr},
    {{"pseudonym", {}}, "x", nullptr},
    {{"initial", {}}, db::Blob{"x"}, nullptr},
    {{"initial", {}}, nullptr, nullptr},
};

class PolicyFunctions : public testing::Test {
  protected:
    PolicyFunctions() { install_policy_functions(space_, db_, "ada@example.com"); }

    test::Space space_;
    db::Connection db_ = db::Connection::writer(":memory:");
};

TEST_F(PolicyFunctions, MasksGiveTheSameInSqlAndAlone) {
    for (const auto& [mask, value, masked] : kMaskCases) {
        SCOPED_TRACE(describe_mask(mask) + " of " + json_text(Json(value.index())));
        EXPECT_EQ(builtin_mask_apply(mask, value), masked);
        for (auto& row : db_.query("SELECT " + mask_call(mask, "?"), value)) EXPECT_EQ(row.value(0), masked);
        // What a mask makes is what a leak probe lets pass. No specification holds the argument 0.
        EXPECT_TRUE(mask_output_fits(mask, masked) || mask.arguments == std::vector<std::int64_t>{0});
    }
}

TEST_F(PolicyFunctions, TheArgumentIsAnInteger) {
    // The text '3' is converted to a number, while a call without the argument matches no
    // registered function.
    EXPECT_EQ(db_.find<std::string>("SELECT tavro_mask_phone_last('123','3')"), "…3");
    EXPECT_THROW(db_.run("SELECT tavro_mask_phone_last('123')"), db::Error);
}

TEST_F(PolicyFunctions, NameTheActingPerson) {
    EXPECT_EQ(db_.find<std::string>("SELECT tavro_person_email()"), "ada@example.com");
}

// A name out of a specification can't become SQL of its own.
TEST_F(PolicyFunctions, AMaskNameStaysAName) {
    EXPECT_EQ(mask_call({"x_city", {2}}, "t.c"), "\"tavro_mask_x_city\"(t.c, 2)");
    // A name with a dot gets x_ in front and __ for the dot.
    EXPECT_EQ(mask_call({"contacts.phone", {}}, "t.c"), "\"tavro_mask_x_contacts__phone\"(t.c)");
    // Quoted as a whole, this is the name of one function, which does not exist, so the statement
    // fails instead of calling abs.
    EXPECT_THROW(db_.run("SELECT " + mask_call({"initial('a') || abs", {}}, "1")), db::Error);
}

TEST(MaskOutput, RefusesWhatTheMaskCannotMake) {
    // Several values miss a real result by little: "Bo" lacks the dot, "12" lacks the …, abcd has
    // four letters where three are allowed, and 42 is no multiple of 10. The text of 201
    // characters is one longer than the text accepted at the end.
    const std::vector<std::pair<Mask, Value>> leaks = {
        {{"first_name_only", {}}, "alpha beta"},
        {{"initial", {}}, "Bob."},
        {{"initial", {}}, "Bo"},
        {{"email_prefix", {3}}, "abcd@…"},
        {{"email_prefix", {3}}, "a@b@…"},
        {{"phone_last", {2}}, "…123"},
        {{"phone_last", {2}}, "12"},
        {{"year_only", {}}, "2024-03-01"},
        {{"bucket", {10}}, std::int64_t{42}},
        {{"bucket", {10}}, "ten"},
        {{"pseudonym", {}}, "x"},
        {{"unknown", {}}, "x"},
        {{"x_city", {}}, std::string(201, 'x')},
        {{"initial", {}}, db::Blob{"A."}},
    };
    for (const auto& [mask, value] : leaks) EXPECT_FALSE(mask_output_fits(mask, value)) << describe_mask(mask);
    EXPECT_TRUE(mask_output_fits({"contacts.phone", {}}, std::string(200, 'x')));
}

}  // namespace
}  // namespace tavro
