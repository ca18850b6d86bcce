/*
 * Starts each test from a database that InitRBACData has already filled, then reads it back
 * through Menus and Roles. The tests change grants or stored menus, run InitRBACData again and
 * check what is repaired and what stays. Trees are compared as one line of text, which shows order
 * and nesting together.
 */
#include "accounts/roles/menus.h"

#include "accounts/roles/roles.h"
#include "accounts/test_accounts.h"

namespace accounts {
namespace {

using Names = std::vector<std::string>;

class MenusTest : public AccountsTest {
protected:
    void SetUp() override {
        AccountsTest::SetUp();
        // A skipped test has no accounts to fill, so the base class's verdict is asked first.
        if (!IsSkipped()) accounts_->menus.InitRBACData();
    }
    accounts::Menus& Menus() { return accounts_->menus; }
    std::int64_t Id(const std::string& role) { return accounts_->roles.GetRoleByName(role).value().id; }
    Names Keys(const std::string& role) { return Menus().GetRoleMenuKeys(Id(role)); }

    // The visible keys with their children: "agent ai_center_group(agent_trace)".
    static std::string Outline(const MenuTrees& nodes) {
        std::string text;
        if (!nodes) return text;
        for (const MenuTree& node : *nodes) {
            text += (text.empty() ? "" : " ") + node.key;
            // Brackets appear for a present list only, so a leaf whose list is absent prints as
            // its bare key.
            if (node.children) text += "(" + Outline(node.children) + ")";
        }
        return text;
    }
    std::string TreeOf(const std::string& role) {
        // The user's name contains the role, so one test can call this for several roles without a
        // name clash.
        const User user = Create("holder of " + role);
        accounts_->roles.AssignRoleToUser(user.id, role);
        return Outline(Menus().GetUserMenuTree(user.name));
    }
};
ON_EACH_DATABASE(MenusTest);

TEST_P(MenusTest, FirstStartWritesEverythingAndTheNextNothing) {
    EXPECT_EQ(Rows<Role>(), 3);
    EXPECT_EQ(Rows<Menu>(), 29);
    EXPECT_EQ(Keys("administrator").size(), 29u);
    // 25 is all 29 menus less the settings group and its three children.
    EXPECT_EQ(Keys("editor").size(), 25u);
    EXPECT_EQ(Keys("viewer").size(), 19u);
    // A write inside a write is refused with an exception.
    Write([&](storage::Connection&) { Menus().InitRBACData(); });
}

TEST_P(MenusTest, NextStartRepairsWhatWasChanged) {
    Write([](storage::Connection& connection) {
        // The icon is compared with the built-in one and restored, while visibility stays as
        // stored.
        connection.Update<Menu>("icon='old', is_visible=? where `key`='agent'", false);
        Menu gone;
        gone.key = "gone";
        connection.Insert(gone);
    });
    // The editor keeps one known grant, so the next start adds its four permanent grants and not
    // the full first set.
    Menus().AssignMenusToRole(Id("editor"), {"workflow_list", "gone"});
    // A grant of an unknown menu doesn't count, so the viewer looks like a role without grants and
    // gets all 19 back.
    Menus().AssignMenusToRole(Id("viewer"), {"gone"});
    Menus().InitRBACData();

    const Menu agent = Menus().GetAllMenus()[0];
    EXPECT_EQ(agent.icon, "el-icon-magic-stick");
    EXPECT_FALSE(agent.isVisible);
    EXPECT_EQ(Rows<Menu>(), 29);
    EXPECT_EQ(Keys("editor"),
              (Names{"workflow_list", "ai_center_group", "agent_scheduled_tasks", "agent_trace", "tool_market"}));
    EXPECT_EQ(Keys("viewer").size(), 19u);

    // One known grant is enough to keep the first set away. Just ai_center_group is added.
    Menus().AssignMenusToRole(Id("viewer"), {"agent"});
    Menus().InitRBACData();
    EXPECT_EQ(Keys("viewer"), (Names{"agent", "ai_center_group"}));
}

TEST_P(MenusTest, EverybodySeesTheTreeOfTheirRole) {
    EXPECT_EQ(TreeOf("administrator"),
              "agent "
              "ai_center_group(agent_scheduled_tasks agent_trace tool_market) "
              "workflow_group(workflow_list api_list chatbot_list cron_list) "
              "app_dev_group(credential_list custom_app_list form_list env_list) "
              "data_group(data_table_list snippet_list local_file knowledge_list) "
              "setting_group(user_mng role_mng project_list) "
              "runtime_group(execution_list approval_list form_task_list run_overview)");
    EXPECT_EQ(TreeOf("viewer"),
              "agent "
              "ai_center_group(agent_trace tool_market) "
              "workflow_group(workflow_list api_list chatbot_list cron_list) "
              "data_group(data_table_list snippet_list local_file knowledge_list) "
              "runtime_group(execution_list approval_list form_task_list run_overview)");

    const auto clerk = accounts_->roles.CreateRole("clerk", "", "boss").id;
    // The parent workflow_group isn't granted, so the list has no place in the tree.
    Menus().AssignMenusToRole(clerk, {"workflow_list"});
    EXPECT_EQ(TreeOf("clerk"), "");
    Menus().AssignMenusToRole(clerk, {"workflow_group", "workflow_list", "agent"});
    EXPECT_EQ(Menus().GetRoleMenuLeafKeys(clerk), (Names{"workflow_list", "agent"}));

    Create("ann");
    // A user without a role gets an absent list, not an error. An unknown user is an error.
    EXPECT_FALSE(Menus().GetUserMenuTree("ann"));
    EXPECT_EQ(FailureOf([&] { Menus().GetUserMenuTree("nobody"); }), "internalError: user not found: no row");
}

TEST_P(MenusTest, TreeNodesCarryTheMenuItself) {
    MenuTree node = Menus().GetMenuTree()->front();
    // A fixed id keeps the expected text independent of the id the database gave.
    node.id = 1;
    EXPECT_EQ(json::Text(json::ToValue(node)),
              R"({"id":1,"key":"agent","name":"agent_menu","parentKey":"","routePath":"/agent",)"
              R"("icon":"el-icon-magic-stick","sortOrder":10,"isVisible":true,"children":null})");
}

TEST_P(MenusTest, GrantsOfAnUnknownRoleAreRefused) {
    EXPECT_EQ(FailureOf([&] { Menus().AssignMenusToRole(4711, {"agent"}); }), "internalError: role not found: no row");
}

}  // namespace
}  // namespace accounts
