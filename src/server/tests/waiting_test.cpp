/*
 * Checks how a node's wait ends: by a vote, a deadline, a stop, a lost race or after a restart.
 * VoteNode writes an open Ballot along with its wait, and whoever ends the wait changes that row
 * through Decide, which lets only the first one succeed. When the node runs again, it reads the
 * row and passes its status on as output. The Waiting fixture installs the nodes and the observer
 * and offers the helpers with which the tests start, ask and vote.
 */
#include "runs/schema.h"
#include "server/tests/run_test.h"

// The contract for nodes that wait, tried with the smallest such node: it asks for one vote.
namespace server {

// One row for each pass of a node in a run. Rows with pass -1 are written by Alerts when a run
// ends.
struct Ballot {
    std::int64_t id = 0;
    std::string uid;
    std::int64_t pass = 0;
    std::string status = "open";

    static storage::Layout Table() { return {.table = "ballot", .lengths = {{"uid", 32}}, .indexed = {"uid"}}; }
};
BOOST_DESCRIBE_STRUCT(Ballot, (), (id, uid, pass, status))

namespace {

using namespace std::chrono_literals;

// The condition on 'open' settles every race: if a vote has set "yes", a later "timed out" matches
// no row and gives false.
bool Decide(storage::Connection& connection, const runs::InstanceKey& key, std::string_view status) {
    return connection.Update<Ballot>("status=? where uid=? and pass=? and status='open'", status, key.executionUid,
                                     key.loopIndex) > 0;
}

class VoteNode final : public engine::BaseApp, engine::Waits {
public:
    VoteNode(const engine::NodeSetup& setup, storage::Databases& databases) : BaseApp(setup), databases_(databases) {}

    // Runs anew after each wake-up and keeps nothing in the object. The row alone tells whether to
    // ask, to wait on or to finish.
    engine::Outcome Run() override {
        const runs::InstanceKey key = Key();
        const auto ballot = databases_.OfProject(key.project).Read([&](storage::Connection& connection) {
            return connection.Find<Ballot>("where uid=? and pass=?", key.executionUid, key.loopIndex);
        });
        if (ballot && ballot->status != "open") return Done(json::Value(ballot->status));
        // Names no limit, so the one from the first wait has to stay in force.
        if (ballot) return Wait().AgainAt(In("pause"));
        // Takes a copy of the key, since the write is handed over with the outcome and can't rely
        // on local variables of Run.
        const auto ask = [key](storage::Connection& connection) {
            Ballot row{.uid = key.executionUid, .pass = key.loopIndex};
            connection.Insert(row);
        };
        return Wait(nullptr, In("limit")).AgainAt(In("pause")).Writing(ask);
    }

    static void Cancelled(storage::Connection& connection, const runs::InstanceKey& key, runs::CancelReason reason) {
        // Indexed by the value of the reason, so the words must stay in the order of
        // runs::CancelReason.
        constexpr std::string_view kWords[] = {"lost", "stopped", "timed out", "failed"};
        Decide(connection, key, kWords[static_cast<int>(reason)]);
    }

private:
    base::Time In(std::string_view setting) const {
        const std::chrono::milliseconds duration(Settings().Integer(setting));
        // 0 gives an empty time, which the tests use for a wait without a deadline or without a
        // pause.
        return duration > 0ms ? base::Now() + duration : base::Time();
    }

    storage::Databases& databases_;
};

// A start that has to wait for other runs.
class LateStart final : public engine::BaseApp, engine::Waits {
public:
    using BaseApp::BaseApp;
    static constexpr std::nullptr_t Cancelled = nullptr;

    engine::Outcome Run() override {
        // Counted from the start of the instance, so each run of the node gets the same moment.
        // Counted from now, it would move on forever.
        const base::Time begin = Instance().startAt + 1500ms;
        return base::Now() < begin ? Wait().AgainAt(begin) : Done();
    }
};
const std::string kLateStart = "async-api";

// Leaves a row for each run that ends, and throws wherever a crash could lose its call anyway.
struct Alerts final : runs::Observer {
    void Accepted(runs::Run&) override { throw std::runtime_error("planned"); }
    void NodeRan(runs::Run&, const runs::Instance&) override { throw std::runtime_error("planned"); }
    void Closed(runs::Run&) override { throw std::runtime_error("planned"); }
    runs::ClosingWrite Closing(const runs::Run&) override {
        return [](storage::Connection& connection, const runs::Execution& run) {
            // Passes count from 0, so -1 can't collide with the row of a vote.
            Ballot row{.uid = run.uid, .pass = -1, .status = run.status};
            connection.Insert(row);
        };
    }
};

// The node borrows the description of a kind whose effect is "kept".
const std::string kVote = "de-duplicate";

class Waiting : public RunTest {
protected:
    void BeforeStart(Assembly& assembly) override {
        assembly.databases->Main().Prepare({storage::TableOf<Ballot>()});
        assembly.factory.Add<VoteNode>(kVote, *assembly.databases);
        assembly.factory.Add<LateStart>(kLateStart);
        assembly.runs.owned.Observe(alerts_);
    }

    // Both times are in milliseconds. The output of the run is the final status of the ballot,
    // such as "yes" or "timed out".
    std::string StartVote(std::int64_t limit = 0, std::int64_t pause = 0) {
        return Start({Node("vote", kVote, {"out"}, {{"limit", limit}, {"pause", pause}}),
                      Node("out", "workflow-output", {}, {{"workflow_output", "{{vote.output.0}}"}})});
    }

    std::string StatusOf(const std::string& uid, std::int64_t pass = 0) {
        return Database().Read([&](storage::Connection& connection) {
            const auto rows =
                connection.List<std::string>("select status from ballot where uid=? and pass=?", uid, pass);
            // Two rows for one pass would give "open and open", so a doubled question or closing
            // fails a plain comparison. No row gives an empty text.
            return fmt::format("{}", fmt::join(rows, " and "));
        });
    }
    bool IsAsked(const std::string& uid, std::int64_t pass = 0) {
        return Eventually([&] { return !StatusOf(uid, pass).empty(); });
    }

    bool Vote(const std::string& uid, std::int64_t pass = 0) {
        const runs::InstanceKey key{"p", uid, "vote", 0, pass};
        // Wake-up and decision belong to one transaction, so the node can't wake to a vote that
        // isn't stored. If the signal is refused, the ballot isn't touched.
        const auto vote = [&](storage::Connection& connection) {
            return services_->runs.Signal(connection, key) && Decide(connection, key, "yes");
        };
        return Database().Write(vote, runs::kRunIsolation);
    }

    Alerts alerts_;
};

TEST_P(Waiting, EachPassOfALoopWaitsForItsOwnVote) {
    auto vote = Node("vote", kVote);
    vote.loopHandler = {.loopType = "for", .maxIteration = 2};
    const std::string uid = Start({vote});
    ASSERT_TRUE(IsAsked(uid, 0));
    EXPECT_TRUE(Vote(uid, 0));
    ASSERT_TRUE(IsAsked(uid, 1));
    // The second pass is open now, but a late vote for the first must neither count nor end the
    // wait of the second.
    EXPECT_FALSE(Vote(uid, 0));
    EXPECT_TRUE(End(uid, 200ms).IsLate());
    EXPECT_TRUE(Vote(uid, 1));
    EXPECT_EQ(End(uid).status, runs::Status::Done);
    EXPECT_FALSE(Vote(uid, 1));
}

TEST_P(Waiting, AVoteCountsThoughTheServerEndsRightAfterIt) {
    const std::string uid = StartVote();
    ASSERT_TRUE(IsAsked(uid));
    // From here on the vote can only reach the database. The services built by Restart have to
    // find it there.
    services_->runs.Interrupt();
    EXPECT_TRUE(Vote(uid));
    Restart();
    EXPECT_EQ(End(uid).output, "yes");
}

TEST_P(Waiting, ANodeIsToldWhyItsWaitIsOver) {
    const std::string stopped = StartVote();
    ASSERT_TRUE(IsAsked(stopped));
    services_->runs.StopExecution("p", stopped);
    EXPECT_EQ(End(stopped).status, runs::Status::Stop);
    EXPECT_EQ(StatusOf(stopped), "stopped");

    const std::string lost = Start({Node("race", "event-gateway", {"vote", "clock"}), Node("vote", kVote),
                                    Node("clock", "interval", {}, {{"interval", 1}})});
    EXPECT_EQ(End(lost).status, runs::Status::Done);
    EXPECT_EQ(StatusOf(lost), "lost");

    // A spurious wake-up keeps the deadline.
    const std::string late = StartVote(500);
    ASSERT_TRUE(IsAsked(late));
    // Signals without deciding, so the node finds its ballot still open and waits again. It must
    // still time out by the first limit of 500 ms.
    Database().Write([&](storage::Connection& connection) { services_->runs.Signal(connection, {"p", late, "vote"}); });
    EXPECT_EQ(End(late).output, "timed out");
}

TEST_P(Waiting, ANodeThatRunsAgainKeepsItsDeadline) {
    const std::string decided = StartVote(0, 50);
    const std::string late = StartVote(1500, 50);
    ASSERT_TRUE(IsAsked(decided) && IsAsked(late));
    // Time enough for the node to run several times with its pause of 50 ms. None of these runs
    // may end the wait.
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(StatusOf(late), "open");
    Restart();
    // Nobody wakes it.
    Database().Write([&](storage::Connection& connection) { Decide(connection, {"p", decided, "vote"}, "yes"); });
    EXPECT_EQ(End(decided).output, "yes");
    EXPECT_EQ(End(late).output, "timed out");
}

TEST_P(Waiting, AVoteAndATimeOutAtOnceAreDecidedOnce) {
    for (int round = 0; round < 40; ++round) {
        const std::string uid = StartVote(20);
        ASSERT_TRUE(IsAsked(uid));
        // Votes 0 to 23.4 ms after the question was seen, around the limit of 20 ms, so that
        // either side can win. The output must agree with what the voter was told.
        std::this_thread::sleep_for(round * 600us);
        const bool counts = Vote(uid);
        EXPECT_EQ(End(uid).output, counts ? "yes" : "timed out");
    }
}

TEST_P(Waiting, AStopAtAnyMomentLeavesNothingOpen) {
    for (int round = 0; round < 40; ++round) {
        const std::string uid = StartVote();
        // Stops after 0 to 3.9 ms, perhaps before the ballot is written. That is why an empty
        // status is accepted below and only "open" is wrong.
        std::this_thread::sleep_for(round * 100us);
        services_->runs.StopExecution("p", uid);
        ASSERT_TRUE(services_->closings.WaitFor(uid));
        EXPECT_NE(StatusOf(uid), "open");
    }
}

TEST_P(Waiting, WhatFollowsARunsEndIsStoredWithIt) {
    for (const std::string_view engine : {runs::kStandard, runs::kFast}) {
        const std::string uid = Start({Node("bad", "throw-exception", {}, {{"name", "x"}})}, engine);
        // Alerts throws from its own Closed, which must not keep the other observers from being
        // called.
        ASSERT_TRUE(services_->closings.WaitFor(uid)) << engine;
        EXPECT_EQ(StatusOf(uid, -1), "error") << engine;
    }
}

TEST_P(Waiting, TheTimeOfARunOnFastBeginsBehindItsStart) {
    // The start node alone waits 1500 ms. The run must still end well, so this wait may not count
    // towards the limit.
    Restart({.fastWorkflowMaxExecTime = 1});
    const workflows::WorkflowData document{.name = "late", .apps = {Node("start", kLateStart)}};
    const runs::Result end = End(services_->runs.CreateExecution(StartOf(document, runs::kFast)));
    EXPECT_EQ(end.status, runs::Status::Done) << end.error;
}

TEST_P(Waiting, IdleRunsLeaveMemoryAndComeBack) {
    Restart({.leaseSeconds = 1});
    const std::string voted = StartVote();
    const std::string stopped = StartVote();
    const std::string timed = StartVote(9000);
    ASSERT_TRUE(IsAsked(voted) && IsAsked(stopped) && IsAsked(timed));
    // All three runs have to leave memory while their votes are open. Below, each comes back in
    // its own way: by a vote, a stop and its deadline.
    ASSERT_TRUE(Eventually([&] { return services_->runs.Owned().Count() == 0; }));
    EXPECT_EQ(StatusOf(timed), "open");

    EXPECT_TRUE(Vote(voted));
    EXPECT_EQ(End(voted).output, "yes");
    EXPECT_TRUE(services_->runs.StopExecution("p", stopped));
    EXPECT_EQ(End(stopped).status, runs::Status::Stop);
    EXPECT_EQ(End(timed).output, "timed out");
}

TEST_P(Waiting, ASignalInTheMainDatabaseReachesARunInAShard) {
    struct OneShard final : storage::Shards {
        storage::Database& OfProject(const std::string&) override { return *database; }
        std::vector<storage::Database*> All() override { return {database.get()}; }

        // Declared before the database, so the database is closed before its home goes away.
        const storage::TestDatabase home;
        const std::unique_ptr<storage::Database> database = home.Open();
    };
    services_.reset();
    // This takes the place of the fixture's BeforeStart, so there is no vote node here and the
    // test waits with a plain interval.
    services_.emplace(*home_, config::CmdFlag(), [](Assembly& assembly) {
        auto shard = std::make_unique<OneShard>();
        shard->database->Prepare(runs::Tables());
        assembly.databases->SetShards(std::move(shard));
    });
    // Any wake-up ends this node's wait.
    const std::string uid = Start({Node("clock", "interval", {}, {{"interval", 3600}})});
    EXPECT_TRUE(End(uid, 500ms).IsLate());
    Database().Write([&](storage::Connection& connection) { services_->runs.Signal(connection, {"p", uid, "clock"}); });
    EXPECT_EQ(End(uid).status, runs::Status::Done);
    // The signal must also be removed from the main database once it has reached the run.
    EXPECT_TRUE(Eventually([&] {
        return Database().Read([](storage::Connection& connection) { return connection.Count<runs::RunSignal>(""); }) ==
               0;
    }));
}

TEST_P(Waiting, AnOwnerWhoHasLostARunWritesNothingMore) {
    const std::string uid = StartVote();
    ASSERT_TRUE(IsAsked(uid));
    const runs::RunPtr stale = services_->runs.Owned().Find(uid);
    // Saving works while the services still own the run, which shows that the refusal below comes
    // from the changed fence and owner.
    ASSERT_TRUE(stale && services_->runs.Owned().SaveNow(stale));
    Database().Write(
        [](storage::Connection& connection) { connection.Update<runs::OpenRun>("owner=0, fence=fence+1"); });
    {
        const std::lock_guard lock(stale->mutex);
        // Gives the outdated copy something to write, so the next save has a change that it must
        // refuse.
        stale->error = "from the old owner";
        stale->MarkDirty();
    }
    EXPECT_FALSE(services_->runs.Owned().SaveNow(stale));
    EXPECT_TRUE(Vote(uid));
    EXPECT_EQ(End(uid).status, runs::Status::Done);
    // Exactly one closing row: a second one from the old owner would show as "done and done".
    EXPECT_EQ(StatusOf(uid, -1), "done");
}

RUN_ON_EACH_DATABASE(Waiting);

}  // namespace
}  // namespace server
