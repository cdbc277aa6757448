#include "transforms/transforms.h"

#include <gmock/gmock.h>

#include "base/cancel.h"
#include "base/text.h"
#include "defs/views.h"
#include "support/policy_space.h"

namespace tavro {
namespace {

using test::error_of;
using testing::HasSubstr;

constexpr const char* kInitial = "function transform(value) { return value.slice(0, 1) + '.'; }";
const Json kNames = {"Byron", "Diaz"};

struct Transforms : testing::Test {
    test::PolicySpace space;
    const Person ana = test::full_person();

    Json define(const std::string& code, const std::string& title = "Initial") {
        return extension_transform_define({space, ana}, {"initial_only", title, "", code});
    }
    Json request() { return extension_transform_request_enable({space, ana}, "initial_only", {.samples = kNames}); }
    Json enable() { return transform_set(Caller::administrator(space, "boss@x"), "initial_only", true); }
    Json stored() { return transforms_console_list(Caller::administrator(space))["transforms"][0]; }
    std::string report_of(const std::string& code, const TrialRequest& request) {
        const auto report = extension_transform_test({space, ana}, "", code, request);
        return join(*text_list(report["problems"]), "; ");
    }
};

TEST_F(Transforms, AnAgentAsksAndAPersonEnablesTheTestedCode) {
    EXPECT_EQ(define(kInitial)["code_changed"], true);
    EXPECT_THAT(error_of([&] { enable(); }), HasSubstr("no clean test of this version of 'initial_only'"));
    EXPECT_EQ(request()["requested"], true);
    EXPECT_EQ(stored()["state"], "requested");
    EXPECT_EQ(enable()["transforms"][0]["enabled_by"], "boss@x");
    EXPECT_EQ(request()["enabled"], true) << "a new test of the same code";

    EXPECT_EQ(define(kInitial, "First letter")["code_changed"], false);
    EXPECT_EQ(stored()["state"], "on");
    EXPECT_EQ(stored()["title"], "First letter");

    EXPECT_EQ(define("function transform(value) { return value; }")["state"], "off");
    EXPECT_EQ(stored()["reason"], "the code changed: test it and ask a person again");
    EXPECT_EQ(stored()["tested_this_version"], false);
    EXPECT_EQ(stored()["test"], nullptr);
    EXPECT_EQ(request()["requested"], false) << "it changes nothing";
    EXPECT_THAT(error_of([&] { enable(); }), HasSubstr("no clean test"));

    EXPECT_EQ(transform_set(Caller::administrator(space, "boss@x"), "initial_only", false)["transforms"][0]["reason"],
              "paused by a person");
    for (const bool enabled : {true, false})
        EXPECT_EQ(error_of([&] { transform_set(Caller::administrator(space, "boss@x"), "other", enabled); }),
                  "no transform 'other'");
}

TEST_F(Transforms, WhatTheCodeMadeOfATableIsForThoseWhoSeeIt) {
    define(kInitial);
    space.execute("INSERT INTO people(id,name) VALUES(77,'Xenia')");
    view_define({space, ana}, {.name = "names", .sql = "SELECT name FROM people"});
    const auto outputs = [&](const std::vector<std::string>& hidden) {
        const auto list = transforms_console_list({space, test::person({"read", "govern"}, hidden)});
        return json_text(list["transforms"][0]["test"]);
    };
    for (const auto* source : {"people", "names"}) {
        extension_transform_request_enable({space, ana}, "initial_only",
                                           {.samples = kNames, .table = source, .column = "name"});
        EXPECT_THAT(outputs({}), HasSubstr("X."));
        EXPECT_THAT(outputs({"people.name"}), testing::AllOf(HasSubstr("B."), testing::Not(HasSubstr("X.")))) << source;
    }
}

TEST_F(Transforms, NamesAreCheckedAndNeverThoseOfBuiltInMasks) {
    for (const auto* name : {"", "a", "Initial", "1st", "a-b", "a234567890123456789012345678901", "naïve"})
        EXPECT_THAT(error_of([&] {
                        extension_transform_define({space, ana}, {name, "", "", kInitial});
                    }),
                    HasSubstr("2 to 30 characters"))
            << name;
    EXPECT_THAT(error_of([&] {
                    extension_transform_define({space, ana}, {"anonymization__pseudonym", "", "", kInitial});
                }),
                HasSubstr("a built-in extension has it"));
}

TEST_F(Transforms, ATransformThatAPolicyNamesStays) {
    define(kInitial);
    space.policy("sales", "team", "Sales",
                 R"({"tables": {"people": {"columns": {"name": {"mask": "x_initial_only"}}}}})");
    const auto drop = [&] { extension_transform_drop({space, ana}, "initial_only"); };
    EXPECT_EQ(error_of(drop), "the policy 'sales' uses 'x_initial_only' in its version 1: retire it first");
    with_writer(space, "boss", [](db::Connection& db) { db.run("UPDATE _tavro_policies SET retired=1"); });
    EXPECT_EQ(error_of(drop), "");
    EXPECT_EQ(error_of(drop), "no transform 'initial_only'");
}

TEST_F(Transforms, ATestTellsWhatIsWrong) {
    const std::pair<const char*, const char*> cases[] = {
        {"function transform(v) { return v.slice(0, 1); }", ""},
        {"function transform(v) { return v; }", "the code returns its input unchanged"},
        {"function transform(v) { return v === 'Diaz' ? null : v; }", "the code returns its input unchanged"},
        {"function transform(v) { return null; }", "the code returns only null"},
        {"function transform(v) { return v.length < 5 ? v.none.at : 'long'; }",
         "1 of 2 values: cannot read property 'at' of undefined (line 1)"},
        {"function transform(v) { return v.repeat(50); }", "1 of 2 values: the result has more than 200 characters"},
        {"function transform(v) { return hmac(v); }", "2 of 2 values: hmac is not defined (line 1)"},
    };
    for (const auto& [code, problems] : cases) EXPECT_EQ(report_of(code, {.samples = kNames}), problems) << code;
    EXPECT_THAT(report_of("function transform(v) {", {.samples = kNames}), HasSubstr("line"));
}

TEST_F(Transforms, ATestEndsWhenItIsCancelled) {
    CancelFlag stop;
    stop.raise();
    EXPECT_EQ(error_of([&] {
                  extension_transform_test({space, ana}, "", kInitial, {.samples = kNames}, stop.token());
              }),
              "cancelled");
}

TEST_F(Transforms, ATestComparesWithWhatIsExpected) {
    const auto* code = "function transform(v, n) { return v === '' ? null : v.length * n; }";
    const auto problems = [&](const char* expect) {
        return report_of(code, {.samples = kNames, .arguments = {10}, .expect = *parse_json(expect)});
    };
    EXPECT_EQ(problems(R"([{"input": "abc", "output": "30"}, {"input": ""}])"), "");
    EXPECT_EQ(problems(R"([{"input": "abc", "output": "3"}])"), "1 of 3 values: the output is not the expected one");
    EXPECT_EQ(error_of([&] {
                  report_of(code, {.samples = kNames, .arguments = {1, 2, 3, 4}});
              }),
              "args: up to 3 whole numbers");
}

TEST_F(Transforms, ATestReadsAsThePersonAndKeepsNoClearValue) {
    define(kInitial);
    TrialRequest request{.samples = {"Byron"}, .table = "people", .column = "name"};
    const auto report = extension_transform_request_enable({space, ana}, "initial_only", request)["test"];
    EXPECT_EQ(report["values"].size(), 4u);
    EXPECT_THAT(json_text(report), HasSubstr("Cleo Diaz"));
    EXPECT_EQ(json_text(stored()["test"]["values"][0]), R"({"from":"samples","input":"Byron","output":"B."})");
    EXPECT_EQ(json_text(stored()["test"]["values"][1]), R"({"from":"table","output":"A."})");

    const auto refusal = [&](const Person& person) {
        return error_of([&] { extension_transform_test({space, person}, "initial_only", std::nullopt, request); });
    };
    EXPECT_THAT(refusal(test::person({"read", "govern"}, {"people.name"})), HasSubstr("not in your read rights"));
    request.column = "nickname";
    EXPECT_THAT(refusal(ana), HasSubstr("no such column"));
    request = {};
    EXPECT_THAT(refusal(ana), HasSubstr("a transform is never enabled untested"));
}

}  // namespace
}  // namespace tavro
