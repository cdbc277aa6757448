#include "store/registry.h"

#include <gtest/gtest.h>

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

TEST_F(Registry, SlugsNameLocalSpaces) {
    EXPECT_EQ(json_text(registry.create_local_workspace("my-shop")),
              R"({"slug":"my-shop","space":"w_my_shop","encrypted_at_rest":true})");
    EXPECT_EQ(registry.local_workspace("my-shop"), "w_my_shop");
    for (const auto* slug : {"", "unknown", "My Shop"}) EXPECT_EQ(registry.local_workspace(slug), "default");
    EXPECT_EQ(error_of([&] { registry.create_local_workspace("my_shop"); }),
              "workspace slug: a-z, 0-9 and - (39 characters at most)");
}

}  // namespace
}  // namespace tavro
