/*
 * Lets a run reach a waiting node, wakes that node under a driver that does nothing, saves, and
 * then expects a second house on the same database to bring the run to its end. Two tests take
 * this path, with an interval and with a child workflow. The third stores only a link between a
 * parent and a child and expects the new house to mark it as done.
 */
#include <gtest/gtest.h>

#include <thread>

#include "nodes/test_house.h"

// A process may end between any two commits. Here it ends when a node has been woken and that is stored, but before the
// node has run.
namespace nodes {
namespace {

using namespace std::chrono_literals;

// Takes what has its turn and does nothing more, as a process that ends does.
struct Ending final : runs::Driver {
    void Drive(const runs::RunPtr&, std::size_t) override {}
    void Post(const runs::RunPtr&, std::size_t) override {}
    void CutOff(const runs::RunPtr&, std::size_t) override {}
};

class Recovery : public testing::Test {
protected:
    // The trigger "a" leads to "b", the node under test, which thus has place 1 in the ledger;
    // ExpectToEnd relies on that.
    static workflows::WorkflowData Document(std::string_view engine, std::string kind, json::Object parameters) {
        workflows::WorkflowData document{.name = "recovery", .engine = std::string(engine)};
        document.apps = {
            {.instId = "a", .name = "a", .template_ = "start-trigger", .positions = {0, 0}, .connections = {"b"}},
            {.instId = "b",
             .name = "b",
             .template_ = std::move(kind),
             .positions = {0, 0},
             .parameters = std::move(parameters)}};
        return document;
    }

    void ExpectToEnd(const workflows::WorkflowData& document) {
        const std::string uid = house_->runs.CreateExecution({.name = document.name,
                                                              .mode = "trigger",
                                                              .project = "p",
                                                              .engine = document.engine,
                                                              .apps = json::Text(json::ToValue(document))});
        const runs::RunPtr run = house_->runs.Find(uid);
        ASSERT_TRUE(run);
        const auto waits = [&] {
            // The run is worked on by other threads meanwhile, so its ledger is read under its
            // mutex.
            const std::lock_guard lock(run->mutex);
            return run->ledger.Size() == 2 && run->ledger.At(1) == runs::Ledger::State::Waiting;
        };
        // 2000 tries of 5 ms give it at least ten seconds.
        for (int tries = 0; tries < 2000 && !waits(); ++tries) std::this_thread::sleep_for(5ms);
        ASSERT_TRUE(waits());
        ASSERT_TRUE(house_->runs.SaveNow(run));

        Ending ending;
        // Has to come before Wake, or the usual driver could run the node and there would be
        // nothing left to recover.
        house_->runs.SetDriver(ending);
        house_->runs.Wake(run, 1);
        ASSERT_TRUE(house_->runs.SaveNow(run));
        // The old house goes before the new one is made, so that the two never work on the
        // database at once.
        house_.reset();
        house_ = std::make_unique<House>(home_);
        EXPECT_TRUE(house_->closings.WaitFor(uid, 5s));
    }

    // Declared before house_, so that it is made first and outlives each house.
    const storage::TestDatabase home_;
    std::unique_ptr<House> house_ = std::make_unique<House>(home_);
};

TEST_F(Recovery, AnIntervalThatIsOverDoesNotBeginAgain) {
    ExpectToEnd(Document(runs::kStandard, "interval", {{"interval", 3600}}));
}

TEST_F(Recovery, NobodyWaitsForAChildThatIsGone) {
    // Stored before the parent's document is made, which names the child by its id.
    auto child = workflows::MakeWorkflow("p", "u", Document(runs::kFast, "callback", {}), house_->types);
    child.enabled = true;
    const std::int64_t id = house_->workflows.Store(std::move(child), "", "u").id;
    ExpectToEnd(Document(runs::kStandard, "workflow-execute", {{"child_workflow_id", id}, {"operation", "sync"}}));
}

TEST_F(Recovery, AChildThatIsGoneCountsAsEndedThoughItsParentHasEnded) {
    house_.reset();
    // Written while there is no house, so the next one finds the link when it starts. No run "1"
    // or "2" is ever made here.
    home_.Open()->Write([](storage::Connection& connection) {
        runs::SubExecution link{.pUid = "1", .pNodeId = "b", .cUid = "2"};
        connection.Insert(link);
    });
    house_ = std::make_unique<House>(home_);
    const auto ended = [&] {
        return home_.Open()->Read([](storage::Connection& connection) {
            return connection.Count<runs::SubExecution>("where c_status='done'");
        });
    };
    for (int tries = 0; tries < 1000 && ended() == 0; ++tries) std::this_thread::sleep_for(5ms);
    EXPECT_EQ(ended(), 1);
}

}  // namespace
}  // namespace nodes
