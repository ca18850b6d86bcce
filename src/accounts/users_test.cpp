/*
 * Drives the account service and checks both what its calls answer and which accounts, projects,
 * memberships and keys are then stored. The cases are parameterised, so the same expectations must
 * hold for each parameter of the fixture. Refusals are compared as text: FailureOf runs a closure
 * and returns the error that it threw, or an empty text if there was none. Some cases start
 * threads and read their results only after joining them. Others write columns directly, to reach
 * states such as an old digest or a changed role.
 */
#include "accounts/users.h"

#include <atomic>
#include <thread>

#include "accounts/projects/api_keys.h"
#include "accounts/projects/projects.h"
#include "accounts/roles/menus.h"
#include "accounts/test_accounts.h"

namespace accounts {
namespace {

using Names = std::vector<std::string>;

class UsersTest : public AccountsTest {
protected:
    accounts::Users& Users() { return accounts_->users; }
    // Zero as the limit asks for the whole list; the last argument is the number of accounts to
    // skip.
    Names Found(std::string_view keyword) { return Each(Users().GetUserList(keyword, 0, 0).list, &User::name); }
};
ON_EACH_DATABASE(UsersTest);

TEST_P(UsersTest, OneNameMakesOneAccountHoweverManyAskAtOnce) {
    // Counts the calls that came back without an error, from several threads at once, hence
    // atomic.
    std::atomic<int> made = 0;
    std::vector<std::string> refusals(12);
    {
        std::vector<std::jthread> threads;
        // Each thread writes only its own element, and the vector keeps its size, so the texts
        // need no lock. The inner scope joins the threads before anything is read: of 12 attempts
        // one succeeds and 11 are refused.
        for (std::string& refusal : refusals)
            threads.emplace_back([&] {
                refusal = FailureOf([&] {
                    Users().CreateUser({.name = "ann", .password = "Secret-1"});
                    ++made;
                });
            });
    }
    EXPECT_EQ(made, 1);
    EXPECT_EQ(std::ranges::count(refusals, "requestError.invalidParams: Username already exists"), 11);
    EXPECT_EQ(Rows<User>(), 1);
    // The losers must not leave a project, a membership or a key behind either, so each of these
    // tables has the one row of the winner.
    EXPECT_EQ(Rows<Project>(), 1);
    EXPECT_EQ(Rows<ProjectMember>(), 1);
    EXPECT_EQ(Rows<ApiKey>(), 1);
}

TEST_P(UsersTest, CreationThatFailsLateLeavesNothing) {
    EXPECT_EQ(FailureOf([&] { Users().CreateUser({.name = "ann", .password = "Secret-1", .role = "pilot"}); }),
              "internalError: role not found: pilot");
    // Counts cannot be negative, so a sum of zero proves that each of the four tables is empty.
    EXPECT_EQ(Rows<User>() + Rows<Project>() + Rows<ProjectMember>() + Rows<ApiKey>(), 0);
}

TEST_P(UsersTest, NewAccountHasItsProjectsAndRole) {
    // Comes before the account, because CreateUser fails for a role that it cannot find.
    accounts_->menus.InitRBACData();
    const std::string shared = accounts_->projects.CreateProject("boss", "Shared");
    // The empty entry beside the shared project must not add a third project.
    Users().CreateUser({.name = "ann", .password = "Secret-1", .role = "viewer", .projects = {"", shared}});

    const User ann = Users().GetUser("ann").value();
    EXPECT_EQ(ann.role, "viewer");
    EXPECT_TRUE(ann.enabled);
    const auto projects = accounts_->projects.GetProjectList("ann");
    EXPECT_EQ(Each(projects, &Project::name), (Names{"Personal Project", "Shared"}));
    // The personal project is listed first, and it is the one that the account itself points to.
    EXPECT_EQ(projects[0].uuid, ann.project);
    EXPECT_TRUE(projects[0].isDefault);
    EXPECT_EQ(accounts_->projects.GetProjectMemberRow(shared, "ann")->permission, "owner");
}

// Takes the letter as a text because one outside ASCII fills several bytes in UTF-8. Zero or fewer
// times gives an empty text.
std::string Repeated(std::string_view letter, int times) {
    std::string text;
    while (times-- > 0) text += letter;
    return text;
}

TEST_P(UsersTest, LongNamesAreWelcomeInAnyScript) {
    // Two limits meet here, one in letters and one in bytes. 100 letters of two bytes pass with
    // 200 bytes, and 85 of three bytes pass with 255.
    for (const std::string& name : {Repeated("a", 100), Repeated("ж", 100), Repeated("好", 85)}) {
        Create(name);
        EXPECT_EQ(Users().GetUser(name).value().name, name);
    }
}

TEST_P(UsersTest, RefusesNamesThatBreakListsAndLinks) {
    // The last two are just over the limits: 101 letters of one byte are too many letters, while
    // 86 letters of three bytes are few enough but take 258 bytes.
    for (const std::string& name : {std::string(), std::string("a,b"), std::string("a;b"), std::string("a/b"),
                                    std::string("a#b"), std::string(".."), std::string("."), std::string("a\nb"),
                                    std::string("a\\b"), Repeated("a", 101), Repeated("好", 86)})
        EXPECT_EQ(FailureOf([&] { Users().CreateUser({.name = name, .password = "Secret-1"}); }),
                  "requestError.invalidParams: Invalid parameters")
            << name;
    EXPECT_EQ(Rows<User>(), 0);
}

TEST_P(UsersTest, NamesAreExact) {
    Create("Ann");
    // Databases differ in whether a comparison minds case and trailing blanks, so the lookup has
    // to be exact on its own account.
    EXPECT_FALSE(Users().GetUser("ann"));
    EXPECT_FALSE(Users().GetUser("Ann "));
    Create("ann");
    EXPECT_EQ(Rows<User>(), 2);
}

TEST_P(UsersTest, AdministratorKeepsThePasswordOfTheFirstStart) {
    EXPECT_FALSE(HasUsers(databases_->Main()));
    std::vector<std::string> failures(4);
    {
        // Threads stand in for several processes that start on one empty database; each must
        // succeed, whichever of them makes the account.
        std::vector<std::jthread> processes;
        for (std::string& failure : failures)
            processes.emplace_back([&] { failure = FailureOf([&] { Users().InitAdministratorPwd(); }); });
    }
    EXPECT_EQ(failures, Names(4));
    // A later change of the setting must not reach the account that is already there.
    flag_.initPassword = "Other-Word-2";
    Users().InitAdministratorPwd();
    EXPECT_EQ(Rows<User>(), 1);
    EXPECT_TRUE(HasUsers(databases_->Main()));
    EXPECT_TRUE(Users().IsAdministrator("quenrift"));
    EXPECT_TRUE(Users().HasPassword(Users().GetUser("quenrift").value(), "First-Word-1"));
}

// Something besides the password, such as a salt, has to go into the digest for these two to
// differ.
TEST_P(UsersTest, EqualPasswordsHaveDifferentDigests) { EXPECT_NE(Create("ann").password, Create("bob").password); }

TEST_P(UsersTest, PasswordsStayValidInTheirStoredForm) {
    Create("ann");
    // All are of "test-salt-1Secret-1"; the last is strong enough to stay.
    const std::string md5 = "bbd3b3ec9f8ee8bf50889e4907218e0e";
    const std::string weak = "scrypt$10$0a1b$RlWH1B2eGNG6P7tsYrDyPr8YJp9SM+5ikEoG5911c50=";
    const std::string strong = "scrypt$14$0a1b$c385txyaGJ7MRNMaZPdn7uBlH+emYKjnP1T0ePfBX5g=";
    for (const std::string& stored : {md5, weak, strong}) {
        // Goes around UpdatePassword, which would store a digest of its own making.
        Write([&](storage::Connection& connection) {
            connection.Update<User>("password=? where name=?", stored, "ann");
        });
        // A failed sign-in must leave even an outdated digest as it is, since only the right
        // password allows a new one to be made.
        EXPECT_FALSE(Users().Authenticate("ann", "Secret-2", "::/64"));
        EXPECT_EQ(Users().GetUser("ann")->password, stored);

        // Sessions depend on the digest, so sign-ins at once must agree on it.
        std::optional<User> other;
        // The result is declared ahead of the thread and so outlives it, even if the sign-in below
        // throws. The join has to come before the result is read.
        std::jthread beside([&] { other = Users().Authenticate("ann", "Secret-1", "::/64"); });
        const std::string digest = Users().Authenticate("ann", "Secret-1", "::/64").value().password;
        beside.join();
        EXPECT_EQ(other.value().password, digest);
        EXPECT_EQ(Users().GetUser("ann")->password, digest);
        EXPECT_TRUE(digest.starts_with("scrypt$14$")) << digest;
        // Both sides are false for the first two forms, which are replaced, and true for the
        // strong one, which stays.
        EXPECT_EQ(digest == stored, stored == strong);
    }
}

TEST_P(UsersTest, NewPasswordKeepsTheTelegramBindingUnlessToldOtherwise) {
    Users().CreateUser({.name = "ann", .password = "Secret-1", .telegramId = "77"});
    Users().UpdatePassword("ann", "Secret-2");
    const User ann = Users().GetUser("ann").value();
    EXPECT_EQ(ann.telegramId, "77");
    EXPECT_TRUE(Users().HasPassword(ann, "Secret-2"));
    // A third argument replaces the binding, and an empty one clears it.
    Users().UpdatePassword("ann", "Secret-3", "");
    EXPECT_EQ(Users().GetUser("ann")->telegramId, "");
    EXPECT_EQ(FailureOf([&] { Users().UpdatePassword("bob", "Secret-2"); }),
              "requestError.notExist: requestError.notExist");
}

TEST_P(UsersTest, EnablingUndoesNoChangeMadeInBetween) {
    const User seen = Create("ann");
    Users().UpdatePassword("ann", "Secret-2");
    // The call stores the opposite of the state that the caller saw, not of the stored one. Seen
    // as enabled, the account is disabled by the first call and stays so after the second. The old
    // digest in the same record must not be written back.
    Users().EnableUser(seen);
    Users().EnableUser(seen);  // a second click on the same page
    const User now = Users().GetUser("ann").value();
    EXPECT_FALSE(now.enabled);
    EXPECT_TRUE(Users().HasPassword(now, "Secret-2"));
    Users().EnableUser(now);
    EXPECT_TRUE(Users().GetUser("ann")->enabled);
}

TEST_P(UsersTest, FindsEnabledAccountsByPartsOfTheirNames) {
    for (const char* name : {"ann", "Hannah", "bob_1", "bobby"}) Create(name);
    // The new account is enabled, so this call disables it and it stays out of the lists below.
    Users().EnableUser(Create("anna"));
    EXPECT_EQ(Found(""), (Names{"ann", "Hannah", "bob_1", "bobby"}));
    EXPECT_EQ(Found("ANN"), (Names{"ann", "Hannah"}));
    // Underscore and percent sign are plain characters here. As wildcards they would find more
    // than the one name, or all.
    EXPECT_EQ(Found("b_"), (Names{"bob_1"}));
    EXPECT_EQ(Found("%"), Names());

    // Two accounts after skipping one; the total still counts all four.
    const auto page = Users().GetUserList("", 2, 1);
    EXPECT_EQ(page.total, 4);
    EXPECT_EQ(Each(page.list, &User::name), (Names{"Hannah", "bob_1"}));

    const std::string project = accounts_->projects.CreateProject("ann", "Shared");
    const auto found = [&] { return Each(Users().SearchUsersToAsk(project, "B", 0, -1).list, &User::name); };
    accounts_->projects.AddProjectMember(project, "bobby", permissions::kRead);
    accounts_->projects.AddProjectMember(project, "bob_1", permissions::kRead);
    accounts_->projects.DeleteProjectMember(project, "bob_1");
    accounts_->projects.DeleteProjectMember(project, "Hannah");  // who never was one
    // A removed member is no longer offered until added again, whereas the removal of someone who
    // never was a member changes nothing for them.
    EXPECT_EQ(found(), (Names{"bobby"}));
    EXPECT_FALSE(Users().GetUserToAsk(project, "bob_1"));
    EXPECT_TRUE(Users().GetUserToAsk(project, "Hannah"));
    accounts_->projects.AddProjectMember(project, "bob_1", permissions::kRead);
    EXPECT_EQ(found(), (Names{"bob_1", "bobby"}));

    flag_.isCloudQuenriftHost = true;
    // With this flag only members can be asked, so the exact name of an outsider no longer helps.
    EXPECT_FALSE(Users().GetUserToAsk(project, "Hannah"));
    EXPECT_EQ(Each(Users().SearchUsersToAsk(project, "", 0, -1).list, &User::name), (Names{"ann", "bob_1", "bobby"}));
}

TEST_P(UsersTest, AccountsOfAnotherServiceAreMadeOnceAndThenRefreshed) {
    User octo;
    octo.name = "gh_octo";
    octo.githubId = "octo";
    octo.enabled = true;
    // A positive result means that an account was made, and zero that an existing one was
    // refreshed.
    EXPECT_GT(Users().AddOrUpdateUser(octo), 0);
    // Changes the role behind the record in hand, which still has its old one: the refresh must
    // take the new address and leave the role alone.
    Write([](storage::Connection& connection) { connection.Update<User>("`role`='viewer' where name='gh_octo'"); });
    octo.email = "octo@example.com";
    EXPECT_EQ(Users().AddOrUpdateUser(octo), 0);

    const User stored = Users().GetUser("gh_octo").value();
    EXPECT_EQ(stored.email, "octo@example.com");
    EXPECT_EQ(stored.role, "viewer");
    EXPECT_EQ(accounts_->projects.GetDefaultProject("gh_octo")->uuid, stored.project);
    // Name and login stay the same, but the number is one that the earlier calls did not carry, so
    // this must not take over the stored account.
    octo.githubNumber = 583231;  // somebody else there, who has the name now
    EXPECT_EQ(FailureOf([&] { Users().AddOrUpdateUser(octo); }), "requestError.invalidParams: Username already exists");
    EXPECT_EQ(Rows<Project>(), 1);
}

TEST_P(UsersTest, DeletionTakesProjectsAndTheirKeysAlong) {
    Users().InitAdministratorPwd();
    const User ann = Create("ann");
    const User bob = Create("bob");
    const std::string second = accounts_->projects.CreateProject("ann", "Second");
    accounts_->projects.AddProjectMember(second, "bob", permissions::kRead);
    accounts_->projects.AddProjectMember(bob.project, "ann", permissions::kRead);
    // Fetched before the deletion, as its secret is needed afterwards to show that the key has
    // died with its project.
    const auto key = accounts_->apiKeys.GetFirstEnabledApiKey(second).value();

    const auto administrator = Users().GetUser("quenrift").value();
    // Of the three ids only the first is deleted: the second belongs to no account and is passed
    // over, and the administrator stays.
    Users().DeleteUser({ann.id, 4711, administrator.id});

    EXPECT_FALSE(Users().GetUser("ann"));
    EXPECT_TRUE(Users().GetUser("quenrift"));
    EXPECT_FALSE(accounts_->apiKeys.ValidateApiKey(key.secretId));
    EXPECT_FALSE(accounts_->projects.GetProjectByUuid(ann.project));
    // Bob loses the project shared by ann, and ann leaves his, but his own project and its key
    // remain.
    EXPECT_EQ(Each(accounts_->projects.GetProjectList("bob"), &Project::uuid), (Names{bob.project}));
    EXPECT_EQ(accounts_->projects.GetProjectMembers(bob.project), (Names{"bob"}));
    EXPECT_TRUE(accounts_->apiKeys.GetFirstEnabledApiKey(bob.project));
}

}  // namespace
}  // namespace accounts
