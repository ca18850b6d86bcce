/*
 * Tests the votes of email approvals with a small node, Ask, that takes the place of a built-in
 * kind and sends no mail. Start runs a workflow with this node and returns the ids of its votes; a
 * test votes by id, and End waits for the run and returns its output, which is the status of the
 * approval as text. The node runs more than once for one instance: first it stores the question
 * and waits, later it finds the approval and passes on its status.
 */
#include "workspace/email_approvals/email_approvals.h"

#include <gtest/gtest.h>

#include <thread>

#include "runs/schema.h"
#include "server/tests/test_services.h"

namespace server {
namespace {

using namespace std::chrono_literals;
using Kind = storage::TestDatabase::Kind;
using workspace::EmailApproval;
using workspace::EmailApprovals;

// Asks three members without any mail, and gives what became of it.
class Ask final : public engine::BaseApp, engine::Waits {
public:
    Ask(const engine::NodeSetup& setup, EmailApprovals& approvals) : BaseApp(setup), approvals_(approvals) {}

    engine::Outcome Run() override {
        const runs::InstanceKey key = Key();
        // An approval that exists for this key means that the question was asked before. Without
        // this check a resumed node would ask again.
        if (const auto votes = approvals_.GetApprovalOf(key)) {
            const std::int64_t status = votes->approval.status;
            return status == EmailApproval::kOpen ? Wait() : Done(status);
        }
        // The approval gets the uid of the run as its id, which is how Start finds it with nothing
        // but the uid.
        const EmailApproval approval{.executionUid = key.executionUid,
                                     .approvalId = key.executionUid,
                                     .type = Settings().Text("type"),
                                     .project = key.project,
                                     .nodeId = key.nodeId};
        return Wait(nullptr, base::Now() + std::chrono::milliseconds(Settings().Integer("limit")))
            .Writing([this_ = &approvals_, approval](storage::Connection& connection) {
                // Runs after Run has returned, so it holds a copy of the approval and a pointer to
                // the long-lived service, but not the app itself. "a@x" and "A@x" differ only in
                // case and must count as two members, also in a database that compares without
                // case.
                this_->AddEmailApproval(connection, approval, {"a@x", "b@x", "A@x"});
            });
    }

    // Static, because it needs no app: the key tells which approval to close, and the writing is
    // done on the connection of the caller.
    static void Cancelled(storage::Connection& connection, const runs::InstanceKey& key, runs::CancelReason reason) {
        EmailApprovals::Close(connection, key, reason);
    }

private:
    EmailApprovals& approvals_;
};

// The node borrows the description of a kind whose effect is "kept".
const std::string kAsk = "de-duplicate";

class EmailApprovalVotes : public testing::TestWithParam<Kind> {
protected:
    void SetUp() override {
        if (GetParam() == Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_.emplace(GetParam());
        services_.emplace(*home_, config::CmdFlag(), [](Assembly& assembly) {
            // From here on the factory makes an Ask for nodes of this kind.
            assembly.factory.Add<Ask>(kAsk, assembly.workspace.emailApprovals);
        });
    }

    EmailApprovals& Approvals() { return services_->assembly.workspace.emailApprovals; }

    // The votes of a run that asks, by the order of their members.
    std::vector<std::int64_t> Start(std::string& uid, std::string_view type, std::int64_t limit = 60'000) {
        const auto node = [](std::string id, std::string kind, std::vector<std::string> next, json::Object settings) {
            return workflows::AppData{.instId = id,
                                      .name = id,
                                      .template_ = std::move(kind),
                                      .positions = {0, 0},
                                      .connections = std::move(next),
                                      .parameters = std::move(settings)};
        };
        // The last node prints what Ask gave to Done, so the output of the run is "1", "-1" or the
        // status of an approval that ended without a decision.
        const workflows::WorkflowData document{
            .name = "ask",
            .apps = {node("start", "start-trigger", {"ask"}, {}),
                     node("ask", kAsk, {"out"}, {{"type", type}, {"limit", limit}}),
                     node("out", "workflow-output", {}, {{"workflow_output", "{{ask.output.0}}"}})}};
        uid = services_->runs.CreateExecution(StartOf(document, runs::kStandard));
        std::optional<EmailApprovals::Votes> votes;
        // The question is stored some time after the run was created. The loop looks for about 20
        // seconds (10,000 times 2 ms); after that value() throws, and the test fails instead of
        // hanging.
        for (int tries = 0; tries < 10'000 && !votes; ++tries) {
            std::this_thread::sleep_for(2ms);
            votes = Approvals().GetEmailApproval(uid);
        }
        std::vector<std::int64_t> ids;
        for (const auto& operation : votes.value().operations) ids.push_back(operation.id);
        return ids;
    }

    std::string End(const std::string& uid) {
        // The output is complete only when the run has closed, so the wait has to come first.
        EXPECT_TRUE(services_->closings.WaitFor(uid));
        return services_->runs.Reader().GetExecutionById("p", uid)->execution.workflowOutput;
    }

    std::optional<storage::TestDatabase> home_;
    std::optional<TestServices> services_;
};

TEST_P(EmailApprovalVotes, TheRuleDecides) {
    struct Case {
        std::string_view type;
        std::vector<std::int64_t> votes;  // in the order in which they are given, until one decides
        std::int64_t result;
    };
    // "any" takes the first vote as it is. "and" needs three approvals and ends at the first
    // refusal; "or" is its mirror image, so {-1, 1} gives 1 there, while under "any" the -1 would
    // have decided.
    const Case cases[] = {{"any", {-1}, -1},    {"any", {1}, 1},          {"and", {1, 1, 1}, 1},
                          {"and", {1, -1}, -1}, {"or", {-1, -1, -1}, -1}, {"or", {-1, 1}, 1}};
    for (const Case& one : cases) {
        std::string uid;
        const std::vector<std::int64_t> ids = Start(uid, one.type);
        ASSERT_EQ(ids.size(), 3U);
        for (std::size_t at = 0; at < one.votes.size(); ++at) {
            // Checked before each vote: those given so far must not have decided yet.
            EXPECT_EQ(Approvals().GetEmailApproval(uid)->approval.status, EmailApproval::kOpen);
            // The last member votes first.
            EXPECT_TRUE(Approvals().UpdateEmailApprovalOperationById(ids[2 - at], one.votes[at], "why"));
            // A member who votes twice gets an error, also when the first vote has just decided.
            EXPECT_THROW(Approvals().UpdateEmailApprovalOperationById(ids[2 - at], 1, ""), base::Error);
        }
        EXPECT_EQ(End(uid), std::to_string(one.result)) << one.type;
        EXPECT_EQ(Approvals().GetEmailApprovalOperationById(ids[2])->comment, "why");
        // With three votes given, no member is left who hasn't voted.
        if (one.votes.size() == 3) continue;
        // Ids[0] has not voted yet. Its vote comes after the decision, which gives false and not
        // an error.
        EXPECT_FALSE(Approvals().UpdateEmailApprovalOperationById(ids[0], 1, ""));
    }
}

// Also with the time limit, at every moment around it.
TEST_P(EmailApprovalVotes, AtOnceAreDecidedOnce) {
    // The votes come 0 to 29 ms after the question was found, and the time limit is 30 ms after it
    // was asked, so later rounds meet the limit more and more often.
    for (int round = 0; round < 30; ++round) {
        std::string uid;
        const std::vector<std::int64_t> ids = Start(uid, "any", 30);
        std::atomic<std::int64_t> counted = 0;
        std::atomic<int> count = 0;
        {
            // Each thread takes the id at the number of voters before it: 0, 1, 2. Leaving the
            // block joins them, so the counters are final below.
            std::vector<std::jthread> voters;
            for (const std::int64_t choice : {1, -1, 1})
                voters.emplace_back([&, choice, id = ids[voters.size()]] {
                    std::this_thread::sleep_for(round * 1ms);
                    if (!Approvals().UpdateEmailApprovalOperationById(id, choice, "")) return;
                    ++count;
                    counted = choice;
                });
        }
        EXPECT_LE(count, 1);
        // When no vote counted, the time limit must have ended the approval. In both cases the run
        // has to report the same result that the voters were told.
        EXPECT_EQ(End(uid), std::to_string(count == 1 ? counted.load() : EmailApproval::kEnded));
    }
}

INSTANTIATE_TEST_SUITE_P(Databases, EmailApprovalVotes, testing::Values(Kind::Sqlite, Kind::Mysql),
                         [](const auto& info) { return info.param == Kind::Sqlite ? "Sqlite" : "Mysql"; });

}  // namespace
}  // namespace server
