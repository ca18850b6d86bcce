/*
 * Tests how votes decide an approval node and which way its run then takes, on each database. A
 * test starts a small workflow through Question or Ask, waits with IsAsked until the votes are
 * stored, votes by way of SubmitApproval, and compares the output of the run with the stored
 * approval and votes. The run asks on its own time after Start has returned, so indexing Votes
 * before IsAsked has succeeded could reach into an empty list.
 */
#include "workspace/approvals/approvals.h"

#include <algorithm>
#include <atomic>
#include <map>

#include "accounts/accounts.h"
#include "accounts/messages/message.h"
#include "accounts/user.h"
#include "server/tests/run_test.h"
#include "workspace/bundle.h"

namespace server {
namespace {

using namespace std::chrono_literals;
using namespace workspace::approval_status;
using workspace::ApprovalOperation;

class Approvals : public RunTest {
protected:
    void SetUp() override {
        RunTest::SetUp();
        // The base may leave services_ empty, and then no members are added.
        if (services_)
            for (const std::string name : {"ann", "bob", "cem"}) AddUser(name);
    }

    void AddUser(const std::string& name) {
        Database().Write([&](storage::Connection& connection) {
            accounts::User user{.name = name, .enabled = true};
            connection.Insert(user);
        });
    }

    // Each way that the approval may take ends with a word of its own.
    static std::vector<workflows::AppData> Question(json::Array members, std::string_view rule, double timeout = 0) {
        // The node names its three followers twice: as connections, and in "true", "false" and
        // "timeout_branch", which say which result leads where. Tests leave the timeout at 0 where
        // no time-out is to take part.
        return {Node("ask", "approval", {"yes", "no", "late"},
                     {{"title", "Laptop"},
                      {"content", "For Ida"},
                      {"members", std::move(members)},
                      {"attr", rule},
                      {"timeout", timeout},
                      {"true", "yes"},
                      {"false", "no"},
                      {"timeout_branch", "late"}}),
                Node("yes", "workflow-output", {}, {{"workflow_output", "approved"}}),
                Node("no", "workflow-output", {}, {{"workflow_output", "rejected"}}),
                Node("late", "workflow-output", {}, {{"workflow_output", "late"}})};
    }
    std::string Ask(json::Array members, std::string_view rule, double timeout = 0) {
        return Start(Question(std::move(members), rule, timeout));
    }

    // Sorted by creation and then id, so the index of a vote is the place of its member in the
    // question. Tests rely on this when they take element 0 for ann.
    std::vector<ApprovalOperation> Votes(const std::string& uid) {
        return Database().Read([&](storage::Connection& connection) {
            return connection.Select<ApprovalOperation>("where execution_uid=? order by create_at, id", uid);
        });
    }
    // "ann:1 bob:0"
    std::string Told(const std::string& uid) {
        std::string text;
        for (const ApprovalOperation& vote : Votes(uid))
            text += fmt::format("{}{}:{}", text.empty() ? "" : " ", vote.user, vote.status);
        return text;
    }
    // Asks for at least that many votes, because a loop adds new ones and keeps the old.
    bool IsAsked(const std::string& uid, std::size_t votes = 1) {
        return Eventually([&] { return Votes(uid).size() >= votes; });
    }
    std::int64_t StatusOf(const std::string& uid) {
        return Database().Read([&](storage::Connection& connection) {
            // 7 stands for a missing row. It's none of the statuses that the tests expect, so a
            // missing approval fails the comparison.
            return connection.Value<std::int64_t>("select status from approval where execution_uid=?", uid).value_or(7);
        });
    }

    // "" when the vote counts, else why not.
    std::string Vote(const ApprovalOperation& task, std::int64_t status, const std::string& user = {}) {
        // Turns a refusal into text, so that a test can compare the reason. A `user` other than
        // the task's own tries to vote in that person's place.
        try {
            services_->assembly.workspace.approvals.SubmitApproval(task.id, user.empty() ? task.user : user, status,
                                                                   "because");
            return {};
        } catch (const base::Error& error) {
            return error.what();
        }
    }
};

TEST_P(Approvals, TheRuleDecidesAndTheRunFollows) {
    // Ann is named twice but gets one task, so two votes are expected and not three.
    const std::string any = Ask({"ann", "bob", "ann"}, "Any");
    ASSERT_TRUE(IsAsked(any, 2));
    const auto tasks = Votes(any);
    EXPECT_EQ(Told(any), "ann:0 bob:0");
    EXPECT_EQ(Vote(tasks[0], 1, "bob"), storage::kNoRow);
    EXPECT_EQ(Vote(tasks[0], 7), "a vote is 1 or -1");
    // Under "Any" the first vote decides, also when it's a refusal: bob's -1 rejects, and ann's
    // open vote becomes -98.
    EXPECT_EQ(Vote(tasks[1], -1), "");
    EXPECT_EQ(End(any).output, "rejected");
    EXPECT_EQ(Told(any), "ann:-98 bob:-1");
    // After the decision the two tasks answer differently: ann's was closed without a vote and
    // isn't found, while bob's, which has one, says that the approval is finished.
    EXPECT_EQ(Vote(tasks[0], 1), storage::kNoRow);
    EXPECT_EQ(Vote(tasks[1], 1), fmt::format("[{}] Laptop is finished", tasks[1].approvalId));

    const std::string all = Ask({"ann", "bob"}, "All");
    ASSERT_TRUE(IsAsked(all, 2));
    // Under "All" a refusal doesn't decide while bob hasn't voted. The run is still waiting after
    // 300 ms, and ann may change her -1 to 1.
    EXPECT_EQ(Vote(Votes(all)[0], -1), "");
    EXPECT_TRUE(End(all, 300ms).IsLate());
    EXPECT_EQ(Vote(Votes(all)[0], 1), "");
    EXPECT_EQ(Vote(Votes(all)[1], 1), "");
    EXPECT_EQ(End(all).output, "approved");
    EXPECT_EQ(StatusOf(all), kApproved);

    // One approval out of two isn't enough when the time is up: the run takes the time-out branch,
    // and bob's open vote becomes -99.
    const std::string late = Ask({"ann", "bob"}, "All", 1);
    ASSERT_TRUE(IsAsked(late, 2));
    EXPECT_EQ(Vote(Votes(late)[0], 1), "");
    EXPECT_EQ(End(late).output, "late");
    EXPECT_EQ(Told(late), "ann:1 bob:-99");

    // With a refusal already given, the end of the time rejects instead of taking the time-out
    // branch. Bob's vote then shows -98 and not -99.
    const std::string refused = Ask({"ann", "bob"}, "All", 1);
    ASSERT_TRUE(IsAsked(refused, 2));
    EXPECT_EQ(Vote(Votes(refused)[0], -1), "");
    EXPECT_EQ(End(refused).output, "rejected");
    EXPECT_EQ(Told(refused), "ann:-1 bob:-98");
}

TEST_P(Approvals, PeopleFindATaskBehindTheBell) {
    const std::string uid = Ask({"ann"}, "Any");
    ASSERT_TRUE(IsAsked(uid));
    const auto notice = Database().Read(
        [](storage::Connection& connection) { return connection.Find<accounts::Message>("where user='ann'"); });
    ASSERT_TRUE(notice);
    // The number in the title is the id of ann's own task, not that of the approval.
    EXPECT_EQ(notice->title, fmt::format("Please approval [{}]-Laptop", Votes(uid)[0].id));
    EXPECT_NE(notice->content.find("/#/approval_list"), std::string::npos);
    EXPECT_NE(notice->content.find("For Ida"), std::string::npos);
}

TEST_P(Approvals, OnlyPeopleWithAnAccountAreAsked) {
    // No members, only unknown ones, or an unknown rule end the run with an error, where waiting
    // would never come to an end.
    EXPECT_EQ(End(Ask({}, "Any")).status, runs::Status::Error);
    EXPECT_EQ(End(Ask({"nobody"}, "Any")).status, runs::Status::Error);
    EXPECT_EQ(End(Ask({"ann"}, "Sometimes")).status, runs::Status::Error);
    // Bob alone must not decide what two were to agree on.
    EXPECT_EQ(End(Ask({"nobody", "bob"}, "All")).status, runs::Status::Error);
    // Under "Any" one known member is enough, so the unknown one is left out and bob alone is
    // asked.
    const std::string one = Ask({"nobody", "bob"}, "Any");
    ASSERT_TRUE(IsAsked(one));
    EXPECT_EQ(Told(one), "bob:0");

    const std::string both = Ask({"ann", "bob"}, "All");
    const std::string either = Ask({"ann", "bob"}, "Any");
    ASSERT_TRUE(IsAsked(both, 2) && IsAsked(either, 2));
    Database().Write([](storage::Connection& connection) { connection.Delete<accounts::User>("where name='ann'"); });
    // Deleting the row doesn't touch the votes by itself; this call does. "All" can no longer be
    // fulfilled, so that run fails and both votes become -100. "Any" goes on with bob.
    services_->assembly.workspace.approvals.WithdrawDeletedUsers();
    EXPECT_EQ(End(both).status, runs::Status::Error);
    EXPECT_EQ(Told(both), "ann:-100 bob:-100");
    // A new account of the same name inherits no task.
    EXPECT_NE(Vote(Votes(either)[0], 1), "");
    EXPECT_EQ(Vote(Votes(either)[1], 1), "");
    EXPECT_EQ(End(either).output, "approved");

    Database().Write([](storage::Connection& connection) {
        connection.Update<accounts::User>("enabled=? where name='bob'", false);
    });
    // A disabled account counts as little as a missing one.
    EXPECT_EQ(End(Ask({"bob"}, "Any")).status, runs::Status::Error);
}

TEST_P(Approvals, EachPassOfALoopAsksAnew) {
    auto nodes = Question({"ann"}, "Any");
    nodes[0].loopHandler = {.loopType = "for", .maxIteration = 2};
    const std::string uid = Start(nodes);
    ASSERT_TRUE(IsAsked(uid, 1));
    EXPECT_EQ(Vote(Votes(uid)[0], 1), "");
    // The first vote stays in the list, so the second pass shows as a second row. The run still
    // waits at that point, which proves that the first approval isn't used again.
    ASSERT_TRUE(IsAsked(uid, 2));
    EXPECT_TRUE(End(uid, 200ms).IsLate());
    EXPECT_EQ(Vote(Votes(uid)[1], -1), "");
    // The vote of the last pass chooses the way out of the loop.
    EXPECT_EQ(End(uid).output, "rejected");
}

TEST_P(Approvals, AVoteCountsThoughTheServerEndsRightAfterIt) {
    const std::string uid = Ask({"ann"}, "Any");
    ASSERT_TRUE(IsAsked(uid));
    // Comes before the vote, so that the run has to go on after the restart from what the vote has
    // stored.
    services_->runs.Interrupt();
    EXPECT_EQ(Vote(Votes(uid)[0], 1), "");
    Restart();
    EXPECT_EQ(End(uid).output, "approved");
}

// Votes, a time-out, a stop and a faster branch at the same moment: one of them decides, and nothing stays open.
TEST_P(Approvals, AreDecidedOnce) {
    enum Rival { None, TimeOut, Stop, Race };
    for (int round = 0; round < 48; ++round) {
        // 48 rounds give each of the four rivals twelve tries.
        const auto rival = static_cast<Rival>(round % 4);
        auto nodes = Question({"ann", "bob", "cem"}, "Any", rival == TimeOut ? 1 : 0);
        if (rival == Race) {
            // The gateway leads to both the question and a clock, and the first of the two to
            // finish wins. It has to name them as its connections, or they wouldn't compete.
            nodes.insert(nodes.begin(), Node("race", "event-gateway", {"ask", "clock"}));
            nodes.push_back(Node("clock", "interval", {"won"}, {{"interval", 1}}));
            nodes.push_back(Node("won", "workflow-output", {}, {{"workflow_output", "clock"}}));
        }
        const std::string uid = Start(nodes);
        ASSERT_TRUE(IsAsked(uid, 3));
        const auto tasks = Votes(uid);
        // The votes start 961 to 1005 ms after the question was seen in the time-out rounds, and
        // 963 to 1007 ms in the race rounds, so they fall close to the moment when the rival is
        // due.
        if (rival == TimeOut || rival == Race) std::this_thread::sleep_for(960ms + round * 1ms);
        std::atomic<int> accepted = 0;
        std::atomic<std::int64_t> decision = 0;
        {
            // Leaving the block joins the threads, so the two counters are final when they are
            // read below.
            std::vector<std::jthread> people;
            for (const ApprovalOperation& task : tasks)
                people.emplace_back([&, status = task.id % 2 ? kApproved : kRejected] {
                    if (!Vote(task, status).empty()) return;
                    ++accepted;
                    decision = status;
                });
            if (rival == Stop) people.emplace_back([&] { services_->runs.StopExecution("p", uid); });
        }
        const runs::Result end = End(uid);
        // The end of the run can be seen before its closing is done, and the count at the end of
        // the round needs the closing.
        ASSERT_TRUE(services_->closings.WaitFor(uid));
        EXPECT_LE(accepted, 1);
        EXPECT_NE(StatusOf(uid), kPending);
        for (const ApprovalOperation& vote : Votes(uid)) EXPECT_NE(vote.status, kPending);
        if (accepted == 1) {
            EXPECT_EQ(StatusOf(uid), decision);
            // With a stop or a race, a vote may count and the run still end in another way, so the
            // output is compared only for the other two.
            if (rival == None || rival == TimeOut) {
                EXPECT_EQ(end.output, decision == kApproved ? "approved" : "rejected");
            }
        } else {
            // Without a rival one vote must have counted. Otherwise the rival decided, and the
            // approval has to carry its status.
            EXPECT_NE(rival, None);
            EXPECT_EQ(StatusOf(uid), rival == TimeOut ? kTimedOut : kCancelled);
            if (rival == TimeOut) {
                EXPECT_EQ(end.output, "late");
            }
        }
        const std::lock_guard lock(services_->closings.mutex);
        // However many tried to end the run, it was closed once.
        EXPECT_EQ(services_->closings.times[uid], 1);
    }
}

RUN_ON_EACH_DATABASE(Approvals);

}  // namespace
}  // namespace server
