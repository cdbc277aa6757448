/*
 * Builds Settings from small made-up environments and compares the resulting fields, so the
 * variables of the real process play no part. The cases cover numbers and their bounds, switches,
 * addresses derived from other addresses, and variables that count only beside another one. A bad
 * value does not make construction fail: a fallback is used, and misread collects a sentence about
 * it for the operator. Because everything is read in the constructor, a changed variable needs a
 * new Settings object.
 */
#include "state/settings.h"

#include <gmock/gmock.h>

namespace tavro {
namespace {

using namespace std::chrono_literals;

TEST(Settings, TakeNumbersBetweenTheirBoundsAndTheDefaultForAnythingElse) {
    // Sets one variable alone, so the others keep their defaults, and reads the result through a
    // pointer to a member of connectors.
    const auto number = [](const char* variable, const char* text, auto member) {
        return Settings(Environment{{variable, text}}).connectors.*member;
    };
    // The first pair fixes the type for the whole list, and 7L makes it wide enough for INT64_MAX
    // where long has 64 bits. A number too large for the type is held at the maximum, while an
    // empty, negative, broken or space-led text gives the default of 4,000,000. Zero is a value of
    // its own here.
    for (const auto& [text, bytes] : {std::pair{"7", 7L},
                                      {"+7", 7},
                                      {"0", 0},
                                      {"18446744073709551615", INT64_MAX},
                                      {"", 4'000'000},
                                      {"-3", 4'000'000},
                                      {"2.5", 4'000'000},
                                      {" 7", 4'000'000}})
        EXPECT_EQ(number("TAVRO_MCP_MAX_BYTES", text, &ConnectorSettings::mcp_max_bytes), bytes) << text;
    // Here a number past the upper bound is not held at it: 11 gives the default 5, just as 0
    // does. The delay below differs, since its huge value is cut to 30,000 ms and only 0 falls
    // back to 500 ms.
    for (const auto& [text, attempts] : {std::pair{"1", 1}, {"+7", 7}, {"0", 5}, {"11", 5}, {"-3", 5}, {"many", 5}})
        EXPECT_EQ(number("TAVRO_NET_ATTEMPTS", text, &ConnectorSettings::attempts), attempts) << text;
    for (const auto& [text, delay] : {std::pair{"100", 100ms}, {"0", 500ms}, {"9223372036854775807", 30'000ms}})
        EXPECT_EQ(number("TAVRO_NET_BASE_MS", text, &ConnectorSettings::first_delay), delay) << text;
    for (const auto& [text, minutes] : {std::pair{"2", 2}, {"0", 5}, {"60", 5}})
        EXPECT_EQ(number("TAVRO_SCHEDULE_MIN_MINUTES", text, &ConnectorSettings::least_schedule_minutes), minutes);
    EXPECT_EQ(Settings(Environment{{"TAVRO_BUILDER_WAIT_MS", "1"}}).builder_wait, 50ms);
}

TEST(Settings, TellWhatDoesNotHoldAsItIsWritten) {
    // Four of these fourteen variables are in order and must stay out of the list: "0" and "off"
    // are proper ways to switch off, an empty number counts as not set, and "+60" is a number with
    // a sign. The byte \xe9 at the end of a text is not valid UTF-8.
    const Settings settings(Environment{{"CORE_LOCAL", "true"},
                                        {"TAVRO_ALLOW_LOCAL", "0"},
                                        {"TAVRO_REQUIRE_WHY", "off"},
                                        {"TAVRO_NET_ATTEMPTS", "11"},
                                        {"TAVRO_JOB_WAIT_S", ""},
                                        {"TAVRO_BUILDER_WAIT_MS", "+60"},
                                        {"TAVRO_WRITEBACK_TICK_MS", "2s"},
                                        {"TAVRO_NET_BASE_MS", "0"},
                                        {"TAVRO_KEY_STDIN", "the key itself"},
                                        {"TAVRO_DATA_DIR", "caf\xe9"},
                                        {"TAVRO_CATALOG_URL", "ann:secret@catalogue.example"},
                                        {"TAVRO_GATEWAY_AUTH", "ftp://a.example"},
                                        {"TAVRO_GATEWAY_RELAY", "https://a.example"},
                                        {"TAVRO_TELEMETRY", "OFF"}});
    // ElementsAre also checks the order, which is not that of the variables above. The sentences
    // on TAVRO_KEY_STDIN and TAVRO_CATALOG_URL leave out the value, because a key or a password
    // may have been put there; those on numbers quote it.
    EXPECT_THAT(settings.misread,
                testing::ElementsAre("TAVRO_DATA_DIR is not valid UTF-8, and counts as not set",
                                     "CORE_LOCAL is neither 1 nor 0: only 1 switches it on",
                                     "TAVRO_KEY_STDIN is neither 1 nor 0: only 1 switches it on",
                                     "TAVRO_NET_ATTEMPTS is '11', which it does not take: 5 is used",
                                     "TAVRO_NET_BASE_MS is '0', which it does not take: 500 is used",
                                     "TAVRO_WRITEBACK_TICK_MS is '2s', which it does not take: 1000 is used",
                                     "TAVRO_GATEWAY_AUTH is no address with https:// or http://: requests to it fail",
                                     "TAVRO_GATEWAY_RELAY is no address with wss:// or ws://: requests to it fail",
                                     "TAVRO_CATALOG_URL is no address with https:// or http://: requests to it fail",
                                     "TAVRO_TELEMETRY is 'OFF': write off"));
}

TEST(Settings, LeaveTheReasonForACallToTheFlagUnlessTheySaySo) {
    // An empty optional means that the variable does not decide, which differs from a false that
    // switches the demand off. Matching is exact, so "TRUE" and " 1" decide nothing.
    const std::pair<const char*, std::optional<bool>> cases[] = {
        {"1", true},      {"on", true}, {"true", true}, {"0", false}, {"off", false},
        {"false", false}, {"TRUE", {}}, {" 1", {}},     {"", {}},     {"\xff", {}}};
    for (const auto& [text, required] : cases)
        EXPECT_EQ(Settings(Environment{{"TAVRO_REQUIRE_WHY", text}}).require_why, required) << text;
}

TEST(Settings, DeriveTheVendorsAddressesFromTheAccountService) {
    // Both closing slashes are dropped before a path is added, and https turns into wss for the
    // relay.
    const Settings derived(Environment{{"TAVRO_GATEWAY_AUTH", "https://a.example//"}});
    EXPECT_EQ(derived.relay, "wss://a.example/relay");
    EXPECT_EQ(derived.mcp_sign_in.redirect, "https://a.example/oauth/mcp/callback");
    EXPECT_EQ(derived.mcp_sign_in.client_metadata, "https://a.example/oauth/client-metadata.json");
    // Addresses given in full are taken as they stand. The callback base is only a base: it loses
    // its slashes and gains the path.
    const Settings given(Environment{{"TAVRO_GATEWAY_RELAY", "ws://b.example"},
                                     {"TAVRO_OAUTH_CALLBACK_BASE", "https://back.example//"},
                                     {"TAVRO_CIMD_URL", "https://c.example/x"}});
    EXPECT_EQ(given.relay, "ws://b.example");
    EXPECT_EQ(given.mcp_sign_in.redirect, "https://back.example/oauth/mcp/callback");
    EXPECT_EQ(given.mcp_sign_in.client_metadata, "https://c.example/x");
}

// What weakens a server works only beside the one variable that says that it runs for tests.
TEST(Settings, HoldForTestsOnlyWhereLocalAddressesAreAllowed) {
    Environment variables = {{"CORE_LOCAL", "1"}, {"TAVRO_OAUTH_SKIP_SERVICE", "1"}, {"TAVRO_EXT_TEST_REGISTRY", "[]"}};
    EXPECT_TRUE(Settings(variables).open.starts_applications);
    // Only "1" allows local addresses, and only then do the other two test variables take effect.
    // Starting applications follows another rule: CORE_LOCAL switched it on above, and the mere
    // presence of TAVRO_ALLOW_LOCAL, even empty or "true", switches it off.
    for (const auto& [text, allowed] : {std::pair{"true", false}, {"", false}, {"1", true}}) {
        variables["TAVRO_ALLOW_LOCAL"] = text;
        const Settings settings(variables);
        EXPECT_EQ(settings.local_addresses == net::LocalAddresses::allowed, allowed) << text;
        EXPECT_EQ(settings.mcp_sign_in.announced, !allowed) << text;
        EXPECT_EQ(settings.extension_registry, allowed ? "[]" : "") << text;
        EXPECT_FALSE(settings.open.starts_applications) << text;
    }
}

}  // namespace
}  // namespace tavro
