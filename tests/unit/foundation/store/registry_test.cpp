#include "store/registry.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "store/backups.h"
#include "support/space.h"

namespace tavro {
namespace {

using test::error_of;

struct Registry : testing::Test {
    test::TempFolder folder;
    WorkspaceRegistry registry{folder.path(), test::kMasterKey, "default"};
};

TEST_F(Registry, ServesTheDefaultAndProvisionedWorkspacesOnly) {
    EXPECT_EQ(&registry.workspace("default"), &registry.default_store());
    EXPECT_EQ(error_of([&] { registry.workspace("other"); }), "workspace 'other' is not provisioned on this server");
    EXPECT_EQ(error_of([&] { registry.workspace("../x"); }), "workspace name: a-z, 0-9, - and _");
    EXPECT_EQ(error_of([&] { registry.provision(std::string(42, 'a'), ""); }),
              "workspace name: a-z, 0-9, - and _ (41 characters at most)");

    registry.provision("b", "");
    registry.provision("default", "");
    EXPECT_EQ(json_text(registry.provision("a", "Bo@X")),
              R"({"workspace":"a","owner":"Bo@X","encrypted_at_rest":true})");
    std::string names;
    for (const auto& store : registry.list()) names += store->workspace() + " ";
    EXPECT_EQ(names, "default a b ");
    EXPECT_EQ(stored_person(registry.workspace("a"), "bo@x").rights.size(), 6u);
    EXPECT_TRUE(stored_person(registry.workspace("b"), "bo@x").rights.empty());
}

TEST_F(Registry, FindsWorkspacesThatTheDefaultOneDoesNotList) {
    registry.provision("shop", "");
    EXPECT_TRUE(registry.unserved().empty());
    // As after the default workspace's return to a copy that is older than the other one.
    with_writer(registry.default_store(), "x", [](db::Connection& db) { db.run("DELETE FROM _tavro_workspaces"); });
    EXPECT_EQ(registry.unserved(), std::vector<std::string>{"shop"});
    registry.provision("shop", "");
    EXPECT_TRUE(registry.unserved().empty());
}

// What begins empty in its place gets a copy each day, too. On a full disk, people are told to delete the copies whose
// names begin with "before-", "manual-" or "daily-".
TEST_F(Registry, KeepsTheNewestCopyOfALostWorkspace) {
    for (const auto* kind : {"daily", "manual", "before-drop-orders"}) {
        const test::TempFolder data;
        const auto open = [&] { return std::make_unique<WorkspaceRegistry>(data.path(), test::kMasterKey, "default"); };
        const auto lost = make_backup(open()->default_store(), kind).filename().string();
        std::filesystem::remove_all(data.path() / "ws");
        const auto empty = open();
        make_backup(empty->default_store(), "daily");
        prune_daily_backups(empty->default_store(), 1);
        EXPECT_EQ(list_backups(empty->default_store())[0].name, "lost" + lost.substr(lost.rfind('-')));
    }
}

TEST_F(Registry, ASlugLeadsToItsOwnWorkspaceOrToNone) {
    EXPECT_EQ(json_text(registry.create_local_workspace("my-shop")),
              R"({"slug":"my-shop","space":"w_my_shop","encrypted_at_rest":true})");
    EXPECT_EQ(error_of([&] { registry.create_local_workspace("my_shop"); }),
              "workspace slug: a-z, 0-9 and - (39 characters at most)");

    const auto workspace_of = [](WorkspaceRegistry& of, std::string_view slug) -> const std::string& {
        return of.workspace(of.local_workspace(slug)).workspace();
    };
    EXPECT_EQ(workspace_of(registry, ""), "default");
    EXPECT_EQ(workspace_of(registry, "my-shop"), "w_my_shop");
    for (const std::string slug : {"elsewhere", "My Shop", "my_shop", "w_my_shop", "default", "../ws/default"})
        EXPECT_THAT(error_of([&] { workspace_of(registry, slug); }), testing::StartsWith("there is no workspace '"))
            << slug;
}

TEST_F(Registry, KnowsWhatPeopleCallAWorkspace) {
    for (const auto* slug : {"buro", "shop", "shop-2", "beta"}) registry.create_local_workspace(slug);
    registry.provision("w_other", "");
    const auto named = [](const char* slug, const char* name) { return Json{{"slug", slug}, {"name", name}}; };
    registry.keep_given_names({named("buro", "Büro Größe & Söhne"), named("shop", "Shop"), named("elsewhere", "Far")});
    // The list of another account on the same machine.
    const std::string endless(10'000, 'B');
    registry.keep_given_names(
        {named("shop-2", "Shop"), named("beta", ""), named("beta", endless.c_str()), "no object"});
    EXPECT_EQ(registry.called("w_buro"), "Büro Größe & Söhne");
    EXPECT_EQ(registry.called("w_beta"), "beta");
    for (const auto* name : {"default", "w_other"}) EXPECT_EQ(registry.called(name), name);

    for (const auto* text : {"Büro Größe & Söhne", "buro"}) EXPECT_EQ(registry.workspace_called(text), "w_buro");
    for (const auto* text : {"", "default"}) EXPECT_EQ(registry.workspace_called(text), "default");
    EXPECT_EQ(error_of([&] { registry.workspace_called("Shop"); }),
              "several workspaces on this machine are called 'Shop': name the one that you mean as w_shop or w_shop_2");
    for (const auto& name : {registry.workspace_called("Far"), registry.local_workspace("elsewhere")})
        EXPECT_EQ(error_of([&] { registry.workspace(name); }), "there is no workspace 'Far' on this machine");

    EXPECT_THAT(read_file(folder.path() / "workspace-names"), testing::Not(testing::HasSubstr("Shop")));
    WorkspaceRegistry later(folder.path(), test::kMasterKey, "other");
    later.serve_local_workspaces();
    EXPECT_EQ(later.called("w_buro"), "Büro Größe & Söhne");
}

// One person's workspace may bear the slug of another's, or that of the default one, as its name.
TEST_F(Registry, EveryWorkspaceCanBeNamedHoweverPeopleCallThem) {
    for (const auto* slug : {"acme", "acme-2", "default"}) registry.create_local_workspace(slug);
    registry.keep_given_names({{{"slug", "acme"}, {"name", "acme"}}, {{"slug", "acme-2"}, {"name", "acme"}}});
    EXPECT_THAT(error_of([&] { registry.workspace_called("acme"); }), testing::EndsWith("as w_acme or w_acme_2"));
    for (const auto* name : {"default", "w_acme", "w_acme_2", "w_default"})
        EXPECT_EQ(registry.workspace_called(name), name);
}

// As after the default workspace was changed in the settings.
TEST_F(Registry, AnotherDefaultWorkspaceServesTheLocalOnesToo) {
    registry.create_local_workspace("north-wind");
    registry.create_local_workspace("sales");
    registry.provision("shop", "");
    WorkspaceRegistry other(folder.path(), test::kMasterKey, "other");
    EXPECT_EQ(other.workspace(other.local_workspace("north-wind")).workspace(), "w_north_wind");
    other.serve_local_workspaces();
    EXPECT_THAT(other.unserved(), testing::ElementsAre("default", "shop"));

    WorkspaceRegistry named(folder.path(), test::kMasterKey, "w_sales");
    EXPECT_EQ(&named.workspace(named.local_workspace("sales")), &named.default_store());
}

}  // namespace
}  // namespace tavro
