#include "support/stand_in.h"

#include <gmock/gmock.h>

#include "link/pkce.h"
#include "support/conversation.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
namespace fs = std::filesystem;

Json json_of(const net::Response& response) { return parse_json(response.body).value(); }

class StandIn : public testing::Test {
  protected:
    net::Response refresh(const Json& of) {
        return vendor.post_form("/oauth/token",
                                {{"grant_type", "refresh_token"}, {"refresh_token", of["refresh_token"]}});
    }
    net::Response unlock(const std::string& slug, const std::string& back = "http://127.0.0.1:9/callback") {
        const net::FormFields query = {
            {"slug", slug}, {"challenge", pkce.challenge}, {"redirect_uri", back}, {"state", "a b"}};
        return vendor.send("GET", "/vault/unlock?" + net::form_encode(query));
    }
    net::Response release(const net::Response& redirect, const std::string& verifier) {
        return vendor.post_form("/vault/release",
                                {{"code", redirect_field(redirect, "code")}, {"code_verifier", verifier}});
    }
    std::string create(const std::string& name) {
        return json_of(vendor.send("POST", "/workspaces", token, {{"name", name}, {"kind", "local"}}))["slug"];
    }

    StandInProcess vendor;
    const Json tokens = vendor.tokens();
    const std::string token = tokens["access_token"];
    const Pkce pkce = make_pkce(36);
};

TEST_F(StandIn, ReplacesTheRefreshTokenAtEachUseAndEndsOneSignInAtLogout) {
    EXPECT_EQ(vendor.send("GET", "/").body, "Stand-in for the vendor's services: it signs anybody in.\n");
    EXPECT_EQ(json_of(vendor.send("GET", "/me", token))["email"], kStandInAccount);
    for (const auto& wrong : {std::string(), token + "x", tokens["refresh_token"].get<std::string>()}) {
        const auto refused = vendor.send("GET", "/me", wrong);
        EXPECT_EQ(refused.status, 401);
        EXPECT_EQ(refused.body, "") << "a text would stand for a failure that may pass";
    }
    EXPECT_EQ(refresh({{"refresh_token", token}}).status, 400);

    const auto renewed = json_of(refresh(tokens)), other = vendor.tokens();
    EXPECT_EQ(refresh(tokens).status, 400);
    EXPECT_EQ(vendor.send("POST", "/logout", renewed["access_token"]).status, 200);
    EXPECT_EQ(vendor.send("GET", "/me", token).status, 401);
    EXPECT_EQ(refresh(renewed).status, 400);
    EXPECT_EQ(refresh(other).status, 200);
}

TEST_F(StandIn, ReleasesAShareOnceToTheHolderOfTheVerifierOnThisMachine) {
    vendor.send("PUT", "/vault/shares/main", token, {{"share", "half"}});
    EXPECT_EQ(vendor.send("PUT", "/vault/shares/main", token, Json::object()).status, 400);

    EXPECT_EQ(release(unlock("main"), "guessed").status, 400);
    const auto redirect = unlock("main");
    EXPECT_EQ(redirect_field(redirect, "state"), "a b");
    EXPECT_EQ(release(redirect, pkce.verifier).body, R"({"share":"half"})");
    EXPECT_EQ(release(redirect, pkce.verifier).status, 400);
    for (const auto* elsewhere :
         {"http://127.0.0.1.evil.example/", "http://127.0.0.1@evil.example/", "x://localhost/", ""})
        EXPECT_EQ(unlock("main", elsewhere).status, 400) << elsewhere;

    vendor.send("DELETE", "/vault/shares/main", token);
    EXPECT_EQ(vendor.send("GET", "/vault/shares/main", token).body, R"({"exists":false})");
    EXPECT_EQ(unlock("main").headers.find("location"), "http://127.0.0.1:9/callback?error=access_denied&state=a%20b");
}

TEST_F(StandIn, KeepsEverythingThroughAKillAndApartForEachAccount) {
    vendor.send("PUT", "/vault/shares/main", token, {{"share", "half"}});
    create("Sales");
    vendor.restart("bob@other.example");

    EXPECT_EQ(vendor.send("GET", "/vault/shares/main", token).body, R"({"exists":true})");
    EXPECT_EQ(json_of(vendor.send("GET", "/workspaces", token))["workspaces"].size(), 1);
    EXPECT_EQ(refresh(tokens).status, 200);
    const std::string bob = vendor.tokens()["access_token"];
    EXPECT_EQ(vendor.send("GET", "/vault/shares/main", bob).body, R"({"exists":false})");
    EXPECT_EQ(redirect_field(unlock("main"), "code"), "");
    EXPECT_EQ(vendor.send("GET", "/workspaces", bob).body, R"({"workspaces":[]})");
    EXPECT_EQ(vendor.send("PUT", "/workspaces/sales/sso", bob, {{"domain", "other.example"}}).status, 404);

    EXPECT_EQ(fs::status(vendor.state()).permissions(), fs::perms::owner_all);
    for (const auto& file : fs::directory_iterator(vendor.state()))
        EXPECT_EQ(file.status().permissions(), fs::perms::owner_read | fs::perms::owner_write) << file;
}

TEST_F(StandIn, RefusesToStartOverAStateFileThatDoesNotRead) {
    write_file(vendor.state() / "shares.json", R"({"owner)");
    EXPECT_THAT([&] { vendor.restart(); }, testing::ThrowsMessage<Error>(HasSubstr("shares.json is damaged")));
    EXPECT_EQ(read_file(vendor.state() / "shares.json"), R"({"owner)");
}

TEST_F(StandIn, MakesAValidAndUniqueSlugOfAnyName) {
    const std::pair<std::string, std::string> cases[] = {
        {" -Café & Co.", "cafe-co"},
        {"cafe co", "cafe-co-2"},
        {"東京", "workspace"},
        {std::string(50, 'x'), std::string(39, 'x')},
        {std::string(50, 'x'), std::string(37, 'x') + "-2"},
    };
    for (const auto& [name, slug] : cases) EXPECT_EQ(create(name), slug);

    vendor.send("PUT", "/workspaces/cafe-co/sso", token, {{"domain", "stand-in.example"}});
    vendor.send("PUT", "/workspaces/cafe-co/sso", token, {{"require_sso", true}});
    EXPECT_THAT(vendor.send("GET", "/workspaces", token).body,
                HasSubstr(R"("domain":"stand-in.example","require_sso":true)"));
}

TEST_F(StandIn, ClosesAnAccountsOlderRelayConnection) {
    SocketCaller caller;
    EXPECT_THROW(caller.call(vendor.url("/relay")), net::ClientError);
    const auto older = caller.call(vendor.url("/relay"), {{"authorization", "Bearer " + token}});
    const auto newer = caller.call(vendor.url("/relay"), {{"authorization", "Bearer " + token}});
    EXPECT_EQ(older->wait_for_end().code, 4000);
}

}  // namespace
}  // namespace tavro::test
