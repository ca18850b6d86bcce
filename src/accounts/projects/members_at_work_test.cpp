/*
 * Tests which work ends when people lose their right to it. Five people begin work in one project,
 * four of them then lose their membership or account in different ways, and one stays. The test
 * first checks a single person directly, then everybody through the broadcast.
 */
#include "accounts/projects/members_at_work.h"

#include <functional>
#include <map>
#include <thread>

#include "accounts/projects/projects.h"
#include "accounts/test_accounts.h"

namespace accounts {
namespace {

using namespace std::chrono_literals;

class MembersAtWorkTest : public AccountsTest {};
ON_EACH_DATABASE(MembersAtWorkTest);

TEST_P(MembersAtWorkTest, OnlyTheWorkOfThoseWhoLoseTheirRightEnds) {
    const std::string project = Create("owner").project;
    Projects& projects = accounts_->projects;
    const auto admit = [&](const std::string& name) { projects.AddProjectMember(project, name, permissions::kRead); };
    const auto remove = [&](const std::string& name) { projects.DeleteProjectMember(project, name); };
    const std::map<std::string, std::function<void(const User&)>> ways{
        {"stays", [](const User&) {}},
        {"removed", [&](const User& user) { remove(user.name); }},
        {"readmitted", [&](const User& user) { remove(user.name), admit(user.name); }},
        {"disabled", [&](const User& user) { accounts_->users.EnableUser(user); }},
        {"deleted", [&](const User& user) { accounts_->users.DeleteUser({user.id}); }},
    };
    MembersAtWork& at_work = accounts_->membersAtWork;
    std::map<std::string, std::shared_ptr<const MembersAtWork::Work>> works;
    for (const auto& [name, leave] : ways) {
        const User user = Create(name);
        // Nobody is a member yet at this point, so the work comes back already ended.
        EXPECT_TRUE(at_work.Begin(project, name)->End().stop_requested()) << name;
        admit(name);
        works[name] = at_work.Begin(project, name);
        leave(user);
    }
    const auto ended = [&] {
        std::vector<std::string> names;
        for (const auto& [name, work] : works)
            if (work->End().stop_requested()) names.push_back(name);
        return names;
    };
    // Losing the right stops nothing by itself; that takes a check.
    EXPECT_EQ(ended(), std::vector<std::string>());
    at_work.CheckHere("removed");
    EXPECT_EQ(ended(), std::vector<std::string>{"removed"});
    at_work.Recheck();
    // In the map's order, by name. "readmitted" is among them because the new membership row has
    // another id than the one the work began with.
    const std::vector<std::string> all{"deleted", "disabled", "readmitted", "removed"};
    // The check runs on another thread after the message arrives, so this polls for up to 500
    // times 10 ms, five seconds.
    for (int tries = 0; tries < 500 && ended() != all; ++tries) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(ended(), all);
}

}  // namespace
}  // namespace accounts
