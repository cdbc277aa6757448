/*
 * Checks the built-in transforms and the decision that lets a pack run on certain hooks. The first
 * tests look up a transform by name, build its script for a store and a hook, and apply it to
 * values. The `Packs` tests turn the pack on or off as an administrator and read the grants back
 * from the store, so they see what was saved and not only what the call returned.
 */
#include "transforms/packs.h"

#include <gmock/gmock.h>

#include "base/crypto.h"
#include "support/space.h"
#include "transforms/builtin_packs.h"
#include "transforms/script_functions.h"

namespace tavro {
namespace {

using test::error_of;
using testing::HasSubstr;

TEST(BuiltinTransforms, ShowPartOfAValue) {
    struct Case {
        const char* transform;
        const char* input;
        std::vector<std::int64_t> arguments;
        const char* output;  // null for NULL
    };
    // The domain starts at the last @, and blanks around a value are dropped. `keep_first` raises
    // 0 to 1, which is also its default, and counts a whole emoji as one character. Asked for 40
    // of the 15 characters in "an example text", it shows just 10. A value with nothing to show
    // gives NULL rather than an empty text.
    const Case cases[] = {
        {"email_domain", " ada@x@Example.com ", {}, "@Example.com"},
        {"email_domain", "ada", {}, nullptr},
        {"email_domain", "ada@ ", {}, nullptr},
        {"month_only", "2024-03-15", {}, "2024-03"},
        {"month_only", " 2024/03/15", {}, "2024-03"},
        {"month_only", "15.03.2024", {}, nullptr},
        {"keep_first", "Example", {3}, "Exa…"},
        {"keep_first", "Example", {0}, "E…"},
        {"keep_first", "Example", {}, "E…"},
        {"keep_first", "an example text", {40}, "an example…"},
        {"keep_first", "Al", {5}, "Al…"},
        {"keep_first", "😀é😀é", {2}, "😀é…"},
        {"keep_first", "  ", {3}, nullptr},
        {"pseudonym", " ", {}, nullptr},
    };
    const test::Space space;
    for (const auto& [name, input, arguments, output] : cases) {
        const auto found = find_pack_transform(std::string("anonymization.") + name);
        // `found` is not tested before its use, so each name in the table has to exist in the
        // pack.
        const auto value = apply_transform(pack_script(space.store, found->transform, "fetch"), input, arguments);
        EXPECT_EQ(value, output ? db::Value(output) : db::Value(nullptr)) << name << " of " << input;
    }
}

TEST(BuiltinTransforms, APseudonymIsStableInItsWorkspaceAlone) {
    const test::TempFolder folder;
    const auto label = [&](const char* workspace, std::string_view value, const char* hook = "fetch") {
        // Opens the store anew for each label, so equal labels come from the folder, the workspace
        // and the master key and not from anything kept in memory.
        const Store store(folder.path(), workspace, test::kMasterKey);
        const auto& transform = find_pack_transform("anonymization.pseudonym")->transform;
        return std::get<std::string>(apply_transform(pack_script(store, transform, hook), value));
    };
    const auto ada = label("first", "ada@example.com");
    EXPECT_THAT(ada, testing::MatchesRegex("P-[0-9a-f]+"));
    EXPECT_EQ(ada.size(), 14u);
    // Blanks and capitals do not count, so the same address written in two ways gets one label.
    EXPECT_EQ(label("first", " Ada@Example.COM "), ada);
    EXPECT_NE(label("first", "bo@example.com"), ada);
    EXPECT_NE(label("second", "ada@example.com"), ada);
    EXPECT_NE(label("first", "ada@example.com", "policy"), ada) << "a stream would label guesses for its author";

    // Computes the label by hand: the first 12 hex digits of an HMAC-SHA256 over the cleaned
    // value, keyed with a secret derived for this workspace. With "P-" that makes the 14
    // characters above. Another derivation name, cleaning rule or length would part new labels
    // from stored ones.
    const auto secret = Store(folder.path(), "first", test::kMasterKey).derive("pseudonym/v1");
    EXPECT_EQ(ada, "P-" + hex(hmac_sha256(bytes_of(secret), "ada@example.com")).substr(0, 12))
        << "earlier builds stored these labels";
}

TEST(BuiltinTransforms, AreFoundByTheirWholeName) {
    EXPECT_EQ(find_pack_transform("anonymization.keep_first")->transform.arguments, 1u);
    for (const auto* name : {"keep_first", "anonymization", "x.anonymization.keep_first", "anonymization.Keep_first"})
        EXPECT_FALSE(find_pack_transform(name)) << name;
}

struct Packs : testing::Test {
    test::Space space;

    Json set(bool enabled, const std::vector<std::string>& hooks) {
        return pack_set(Caller::administrator(space, "boss@x"), "anonymization", enabled, hooks)["extensions"][0];
    }
    // Reads the grants from the store on each call, so a change made by the statement before it
    // counts.
    bool granted(std::string_view hook) { return grants(enabled_packs(*store_reader(space)), "anonymization", hook); }
};

TEST_F(Packs, APersonGrantsTheirHooks) {
    auto pack = set(true, {"policy", "fetch"});
    EXPECT_EQ(pack["state"], "on");
    const auto& keep_first = pack["transforms"][3];
    EXPECT_EQ(json_text(keep_first["usable_now"]), R"(["policy","fetch"])");
    EXPECT_EQ(keep_first["sql_function"], "anonymization_keep_first");
    EXPECT_THAT(keep_first["code"].get<std::string>(), HasSubstr("function transform(value, n)"));
    EXPECT_FALSE(pack["transforms"][0].contains("sql_function")) << "a keyed function";
    EXPECT_TRUE(granted("fetch"));
    EXPECT_FALSE(granted("view"));

    // Turning a pack off takes no hooks and clears those granted before, so turning it on again
    // needs a new choice.
    pack = set(false, {});
    EXPECT_EQ(pack["state"], "off");
    EXPECT_EQ(json_text(pack["granted_hooks"]), "[]");
    EXPECT_FALSE(granted("policy"));
}

TEST_F(Packs, AnApprovalHoldsForOneVersion) {
    set(true, {"policy"});
    // Stands for an approval given to another version: the row is still enabled and still lists
    // the hook, yet it grants nothing.
    with_writer(space, "boss", [](db::Connection& db) { db.run("UPDATE _tavro_packs SET version='0'"); });
    EXPECT_FALSE(granted("policy"));
}

TEST_F(Packs, ADecisionNamesHooksThatExist) {
    // An empty list is refused only when turning on. "table" is a known hook, but this pack does
    // not offer it, and one such name refuses the whole decision, even next to a valid "policy".
    EXPECT_EQ(error_of([&] { set(true, {}); }),
              "choose at least one hook among fetch, policy, view (policy, fetch, view, table)");
    EXPECT_EQ(error_of([&] { set(true, {"policy", "table"}); }), "extension 'anonymization' offers no 'table' hook");
    EXPECT_EQ(error_of([&] { pack_set(Caller::administrator(space, "boss@x"), "other", false, {}); }),
              "no extension 'other' (extension_pack_list shows them)");
}

TEST_F(Packs, AgentsSeeThemWithoutCode) {
    // The answer to pack_set() carries the code for the person who decides; this list, open to
    // anyone with the right 'read', leaves it out.
    const auto list = extension_pack_list({space, test::person({"read"})});
    EXPECT_FALSE(list["extensions"][0]["transforms"][0].contains("code"));
    EXPECT_THAT(error_of([&] { extension_pack_list({space, test::person({})}); }), HasSubstr("'read'"));
}

}  // namespace
}  // namespace tavro
