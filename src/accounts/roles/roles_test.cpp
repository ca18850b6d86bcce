/*
 * Checks the rules between roles and their holders: a rename carries them along, a deletion is
 * refused while they exist, and assigning races with deleting without leaving a dangling name.
 * Refusals are compared by their whole text.
 */
#include "accounts/roles/roles.h"

#include <thread>

#include "accounts/roles/menus.h"
#include "accounts/test_accounts.h"

namespace accounts {
namespace {

using Names = std::vector<std::string>;

class RolesTest : public AccountsTest {
protected:
    accounts::Roles& Roles() { return accounts_->roles; }
};
ON_EACH_DATABASE(RolesTest);

TEST_P(RolesTest, NewNameReachesTheHolders) {
    const Role clerk = Roles().CreateRole("clerk", "keeps books", "boss");
    EXPECT_EQ(Roles().GetRoleByName("clerk")->createdBy, "boss");
    Roles().AssignRoleToUser(Create("ann").id, "clerk");
    Create("bob");
    Roles().UpdateRole(clerk.id, "accountant", "keeps books");
    EXPECT_EQ(Roles().GetUsersByRole("accountant"), (Names{"ann"}));
    // Bob held no role, so the rename must not touch him.
    EXPECT_EQ(accounts_->users.GetUser("bob")->role, "");
}

TEST_P(RolesTest, SaysWhyItRefuses) {
    // Needed for the system roles editor and viewer that the cases below run into.
    accounts_->menus.InitRBACData();
    const auto editor = Roles().GetRoleByName("editor")->id;
    const auto clerk = Roles().CreateRole("clerk", "", "boss").id;
    const User ann = Create("ann");
    Roles().AssignRoleToUser(ann.id, "clerk");
    Roles().AssignRoleToUser(Create("bob").id, "clerk");

    const std::pair<std::string, std::function<void()>> cases[] = {
        {"create role failed: duplicate key", [&] { Roles().CreateRole("clerk", "", "boss"); }},
        {"update role failed: duplicate key", [&] { Roles().UpdateRole(clerk, "viewer", ""); }},
        {"role not found: no row", [&] { Roles().UpdateRole(4711, "x", ""); }},
        {"role not found: no row", [&] { Roles().DeleteRole(4711); }},
        {"system role name cannot be changed", [&] { Roles().UpdateRole(editor, "author", ""); }},
        {"system role cannot be deleted", [&] { Roles().DeleteRole(editor); }},
        {"role is in use by 2 user(s), cannot delete", [&] { Roles().DeleteRole(clerk); }},
        {"user not found: no row", [&] { Roles().AssignRoleToUser(4711, "clerk"); }},
        {"role not found: pilot", [&] { Roles().AssignRoleToUser(ann.id, "pilot"); }},
    };
    // All cases run on the same data, so a refused call must leave nothing behind for the next.
    for (const auto& [text, call] : cases) EXPECT_EQ(FailureOf(call), "internalError: " + text);

    // The failed rename to viewer had already moved both holders, so finding them under clerk
    // shows that it was undone.
    EXPECT_EQ(Roles().GetUsersByRole("clerk"), (Names{"ann", "bob"}));
    // The same name with a new description is allowed even for a system role.
    Roles().UpdateRole(editor, "editor", "another description");
    EXPECT_EQ(Roles().GetRoleByName("editor")->description, "another description");
    Roles().AssignRoleToUser(ann.id, "");
    EXPECT_EQ(Roles().GetUsersByRole("clerk"), (Names{"bob"}));
}

TEST_P(RolesTest, ListsPagesByAge) {
    for (const char* name : {"clerk", "Chief Clerk", "pilot"}) Roles().CreateRole(name, "", "boss");
    // Two of the three names contain the word in some case. With limit 1 and offset 1 the page
    // holds the second of them by id, while total stays 2.
    const auto page = Roles().GetRoleList("CLERK", 1, 1);
    EXPECT_EQ(page.total, 2);
    EXPECT_EQ(Each(page.list, &Role::name), (Names{"Chief Clerk"}));
}

TEST_P(RolesTest, NobodyGetsARoleWhileItIsDeleted) {
    const User ann = Create("ann");
    // Either thread may win, so the race is repeated to give both orders a chance.
    for (int round = 0; round < 20; ++round) {
        const auto id = Roles().CreateRole("brief", "", "boss").id;
        std::string deletion;
        std::string assignment;
        {
            // Both threads are joined at the end of this block, before their texts are read.
            const std::jthread deleting([&] { deletion = FailureOf([&] { Roles().DeleteRole(id); }); });
            const std::jthread assigning(
                [&] { assignment = FailureOf([&] { Roles().AssignRoleToUser(ann.id, "brief"); }); });
        }
        // Exactly one call must fail. Two successes would leave ann with a deleted role.
        ASSERT_NE(deletion.empty(), assignment.empty()) << deletion << " / " << assignment;
        Roles().AssignRoleToUser(ann.id, "");
        // If the assignment won, the role still exists and has to go, as the next round creates
        // the same name again. Ann gave it up just above, so nothing refuses this.
        if (!deletion.empty()) Roles().DeleteRole(id);
    }
}

}  // namespace
}  // namespace accounts
