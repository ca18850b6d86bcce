/*
 * Exercises projects, their memberships and the rules that are built on both, through the Projects
 * object that the fixture takes from its accounts. Projects and members are mostly made by the
 * public methods. Write puts rows directly into the tables where a test needs a state that those
 * methods don't produce, such as several memberships of one person or a disabled account. The
 * later tests use such states to see in whose name a workflow acts, who is asked, and what the
 * cache of owners still answers once the rows are gone.
 */
#include "accounts/projects/projects.h"

#include <thread>

#include "accounts/projects/api_keys.h"
#include "accounts/test_accounts.h"

namespace accounts {
namespace {

using Names = std::vector<std::string>;

class ProjectsTest : public AccountsTest {
protected:
    // The method has the name of the class, so the return type needs its namespace: within the
    // fixture, plain Projects means the method.
    accounts::Projects& Projects() { return accounts_->projects; }
};
ON_EACH_DATABASE(ProjectsTest);

TEST_P(ProjectsTest, BeginsWithOwnerAndKey) {
    const std::string uuid = Projects().CreateProject("ann", "Garden");
    // An id has ten characters, of which the first three are lower-case letters.
    ASSERT_EQ(uuid.size(), 10u);
    EXPECT_TRUE(std::ranges::all_of(uuid.substr(0, 3), [](char letter) { return letter >= 'a' && letter <= 'z'; }));
    EXPECT_EQ(Projects().GetProjectMemberRow(uuid, "ann")->permission, "owner");

    const auto key = accounts_->apiKeys.GetFirstEnabledApiKey(uuid).value();
    EXPECT_EQ(key.name, "Default API Key");
    EXPECT_EQ(key.user, "ann");
    // Counts the whole table, so a second key made along with the project would show here.
    EXPECT_EQ(Rows<ApiKey>(), 1);
}

TEST_P(ProjectsTest, OwnPersonalProjectComesFirst) {
    const User bob = Create("bob");
    const std::string shared = Projects().CreateProject("bob", "Shared");
    // Ann's account comes last, so her personal project is the youngest of the three. A list in
    // the order of creation would put it at the end.
    const User ann = Create("ann");
    for (const std::string& project : {bob.project, shared}) Projects().AddProjectMember(project, "ann", "read");
    EXPECT_EQ(Each(Projects().GetProjectList("ann"), &Project::uuid), (Names{ann.project, bob.project, shared}));

    Projects().ModifyProjectName(shared, "Ours");
    const DisplayProject shown = Projects().Display(Projects().GetProjectByUuid(shared).value());
    EXPECT_EQ(shown.name, "Ours");
    // Bob owns the project and isn't shown among its members; ann, who only joined, is.
    EXPECT_EQ(shown.members, (Names{"ann"}));
    // Membership isn't ownership: ann may read the project, but a lookup by owner finds nothing
    // for her.
    EXPECT_FALSE(Projects().GetProjectByUuidAndUser(shared, "ann"));
}

TEST_P(ProjectsTest, JoiningAgainKeepsTheMembership) {
    const std::string uuid = Projects().CreateProject("ann", "Garden");
    // Asks for fewer rights than ann has. The existing row must win, or an owner could lose the
    // project by joining it again.
    Projects().AddProjectMember(uuid, "ann", permissions::kRead);
    EXPECT_EQ(Projects().GetProjectMembers(uuid), (Names{"ann"}));
    EXPECT_EQ(Projects().GetProjectMemberRow(uuid, "ann")->permission, "owner");
}

TEST_P(ProjectsTest, JoiningTwiceAtOnceGivesOneMembership) {
    const std::string uuid = Projects().CreateProject("ann", "Garden");
    // Five names give five chances for the two threads to meet between looking for a row and
    // inserting one.
    for (const char* name : {"bob", "cid", "dan", "eve", "fay"}) {
        {
            const auto join = [&] { Projects().AddProjectMember(uuid, name, permissions::kRead); };
            // The block ends the life of both threads, and a jthread joins when it is destroyed.
            // So both calls are complete before the members are read.
            const std::jthread first(join), second(join);
        }
        const auto members = Projects().GetProjectMembers(uuid);
        ASSERT_EQ(std::ranges::count(members, name), 1) << name;
    }
}

TEST_P(ProjectsTest, StrongestOfSeveralMembershipsCounts) {
    // The rows are inserted directly because AddProjectMember would keep just the first. The last
    // one is weak again, so neither the first nor the newest row can pass for the strongest.
    for (const char* permission : {"read", "write", "owner", "read"}) {
        Write([&](storage::Connection& connection) {
            ProjectMember member;
            member.projectUuid = "abc";
            member.member = "ann";
            member.permission = permission;
            connection.Insert(member);
        });
        // At this point the rows are "read" and "write", and the stronger has to be found without
        // an owner's row.
        if (std::string(permission) == "write") {
            EXPECT_EQ(Projects().GetProjectMemberRow("abc", "ann")->permission, "write");
        }
    }
    EXPECT_EQ(Projects().GetProjectMemberRow("abc", "ann")->permission, "owner");
    // One call has to remove all four rows: a single one left over would still make ann a member.
    Projects().DeleteProjectMember("abc", "ann");
    EXPECT_FALSE(Projects().GetProjectMemberRow("abc", "ann"));
}

TEST_P(ProjectsTest, WorkflowsWorkForTheirAuthorsAndElseForTheOwner) {
    const std::string uuid = Projects().CreateProject("owner", "Garden");
    // "deleted" gets no account here but a membership below, while "stranger" has an account and
    // no membership.
    for (const char* name : {"owner", "writer", "reader", "disabled", "stranger"}) Create(name);
    // Everybody whom an administrator puts into a project has the permission "owner".
    const std::pair<const char*, std::string_view> members[] = {{"writer", permissions::kWrite},
                                                                {"reader", permissions::kRead},
                                                                {"disabled", permissions::kOwner},
                                                                {"deleted", permissions::kOwner}};
    for (const auto& [name, permission] : members) Projects().AddProjectMember(uuid, name, permission);
    Write([](storage::Connection& connection) { connection.Update<User>("enabled=0 where name='disabled'"); });
    // Only the owner and the writer act for themselves. The reader lacks the right to write,
    // "disabled" has every right but no enabled account, and the others lack an account, a
    // membership or both, so the owner stands in for them.
    for (const auto& [author, expected] : {std::pair("owner", "owner"),
                                           {"writer", "writer"},
                                           {"reader", "owner"},
                                           {"disabled", "owner"},
                                           {"deleted", "owner"},
                                           {"stranger", "owner"},
                                           {"", "owner"}})
        EXPECT_EQ(Projects().WorksAs(uuid, author), expected) << author;
    // The owner is the last resort and is returned even while disabled; only an unknown project
    // gives an empty name.
    Write([](storage::Connection& connection) { connection.Update<User>("enabled=0 where name='owner'"); });
    EXPECT_EQ(Projects().WorksAs(uuid, "owner"), "owner");
    EXPECT_EQ(Projects().WorksAs("gone", "owner"), "");
}

TEST_P(ProjectsTest, ADesertedProjectAsksOnlyItsMembers) {
    const std::string uuid = Projects().CreateProject("owner", "Garden");
    for (const char* name : {"owner", "writer", "reader", "removed", "stranger"}) Create(name);
    // This writer has the permission "owner", but the project still belongs to whoever created it.
    Projects().AddProjectMember(uuid, "writer", permissions::kOwner);
    for (const char* name : {"reader", "removed"}) Projects().AddProjectMember(uuid, name, permissions::kRead);
    Projects().DeleteProjectMember(uuid, "removed");
    // Gives the names that may be asked, in the order of this list, so the expectations below
    // depend on that order.
    const auto asked = [&] {
        std::vector<std::string> names;
        for (const char* name : {"owner", "writer", "reader", "removed", "stranger"})
            if (accounts_->users.GetUserToAsk(uuid, name)) names.emplace_back(name);
        return names;
    };
    const auto disable = [&](const char* name) {
        Write([&](storage::Connection& connection) { connection.Update<User>("enabled=0 where name=?", name); });
    };
    using Names = std::vector<std::string>;
    // A stranger may be asked as long as somebody can still write in the project; whoever was
    // removed may not.
    EXPECT_EQ(asked(), (Names{"owner", "writer", "reader", "stranger"}));
    EXPECT_EQ(Projects().WhoCanMend(uuid, "stranger"), Names{"owner"});
    disable("owner");
    EXPECT_EQ(asked(), (Names{"writer", "reader", "stranger"}));
    // With the owner disabled, the task passes to the others who may write. The reader is enabled
    // too, but isn't among them.
    EXPECT_EQ(Projects().WhoCanMend(uuid, "owner"), Names{"writer"});
    disable("writer");
    // Nobody enabled can write any more, so the project is deserted. The reader is still asked
    // because he is a member, and the stranger no longer is.
    EXPECT_EQ(asked(), Names{"reader"});
    EXPECT_EQ(Projects().WhoCanMend(uuid, "owner"), Names());
}

TEST_P(ProjectsTest, OwnerIsCachedAndUnknownProjectsOwnThemselves) {
    const std::string uuid = Projects().CreateProject("ann", "Garden");
    EXPECT_EQ(Projects().GetProjectOwnerFromCache(uuid), "ann");
    EXPECT_EQ(Projects().GetProjectOwnerFromCache("bob"), "bob");
    // The empty condition deletes all projects, so the last answer can come only from the cache
    // that the first call filled.
    Write([](storage::Connection& connection) { connection.Delete<Project>(""); });
    EXPECT_EQ(Projects().GetProjectOwnerFromCache(uuid), "ann");
}

}  // namespace
}  // namespace accounts
