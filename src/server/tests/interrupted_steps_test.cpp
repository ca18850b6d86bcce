#include <atomic>

#include "server/tests/run_test.h"

// What becomes of a run when one of its steps was cut off.
namespace server {
namespace {

using namespace std::chrono_literals;

// Works until its run is stopped or the server ends, as agents do, or for a moment if it is quick.
class LongWork final : public engine::BaseApp {
public:
    LongWork(const engine::NodeSetup& setup, const std::stop_source& services_end, std::atomic<int>& at_work)
        : BaseApp(setup), services_end_(services_end), at_work_(at_work) {}

    engine::Outcome Run() override {
        ++at_work_;
        // A quick step leaves the counter raised, so for quick steps it tells how many have begun,
        // and for the others how many are at work.
        if (Settings().Flag("is_quick")) {
            std::this_thread::sleep_for(200ms);
            return Done();
        }
        // Three things end the wait: the setting "gives_up", the end of the services and a stop of
        // the run. The outcome is the same for all, so the engine has to tell them apart.
        while (!Settings().Flag("gives_up") && !services_end_.stop_requested() && !StopToken().stop_requested())
            std::this_thread::sleep_for(1ms);
        --at_work_;
        return Interrupted("cut off");
    }

private:
    // Both are references: the source lives in the server's assembly and the counter in the
    // fixture, and they have to outlive the step.
    const std::stop_source& services_end_;
    std::atomic<int>& at_work_;
};

// The node borrows the description of a kind whose effect is "outside".
const std::string kLongWork = "ssh-client";

class InterruptedSteps : public RunTest {
protected:
    void BeforeStart(Assembly& assembly) override {
        assembly.factory.Add<LongWork>(kLongWork, assembly.agents.ending, at_work_);
    }

    std::string StartWork() {
        std::string uid = Start({Node("work", kLongWork)});
        // Expects a counter that began at zero, so this works for the first step of a test only.
        EXPECT_TRUE(Eventually([&] { return at_work_ == 1; }));
        return uid;
    }

    std::atomic<int> at_work_ = 0;
};

TEST_P(InterruptedSteps, CountForNothingInAStoppedRun) {
    const std::string uid = StartWork();
    services_->runs.StopExecution("p", uid);
    ASSERT_TRUE(services_->closings.WaitFor(uid));
    const runs::Execution run = services_->runs.Reader().GetExecutionById("p", uid).value().execution;
    EXPECT_EQ(run.status, Text(runs::Status::Stop));
    // The step did return "cut off", but in a stopped run that must not show up as an error.
    EXPECT_EQ(run.error, "");
}

TEST_P(InterruptedSteps, AreLeftToTheNextProcessWhenTheServerEnds) {
    const std::string uid = StartWork();
    services_->assembly.agents.Stop();
    ASSERT_TRUE(Eventually([&] { return at_work_ == 0; }));
    // The step has returned, yet its run stays open: the interruption is not taken for a result.
    EXPECT_TRUE(End(uid, 200ms).IsLate());
    Restart();
    const runs::Result end = End(uid);
    // The step is not begun again. If it were, it would wait for a stop that does not come, and
    // the run would not end.
    EXPECT_EQ(end.status, runs::Status::Error);
    EXPECT_NE(end.error.find("interrupted: the server was restarted"), std::string::npos) << end.error;
}

TEST_P(InterruptedSteps, AreThoseAloneThatTakeLongWhenTheServerEnds) {
    const std::string uid = Start(
        {Node("work", kLongWork, {"next"}, {{"is_quick", true}}), Node("next", kLongWork, {}, {{"is_quick", true}})});
    ASSERT_TRUE(Eventually([&] { return at_work_ == 1; }));
    // The first step is still in its 200 ms here. It may finish, but its successor is left for
    // after the restart.
    services_->assembly.engine.Drain();
    EXPECT_EQ(at_work_, 1) << "no other step may begin";
    Restart();
    EXPECT_EQ(End(uid).status, runs::Status::Done);
    // One start before the restart and one after it; a repeated "work" would make three.
    EXPECT_EQ(at_work_, 2) << "each is done once";
}

// Nobody would go on with it.
TEST_P(InterruptedSteps, AreNoneOfARunOnFastThatEndsSoon) {
    const std::vector work = {Node("work", kLongWork, {"next"}, {{"is_quick", true}}),
                              Node("next", kLongWork, {}, {{"is_quick", true}})};
    Start(work, runs::kFast);
    ASSERT_TRUE(Eventually([&] { return at_work_ == 1; }));
    services_->assembly.engine.Drain();
    // Unlike the standard run above, this one is carried to its end while draining, so both steps
    // have begun.
    EXPECT_EQ(at_work_, 2);
    EXPECT_THROW(Start(work, runs::kFast), storage::Unavailable) << "whoever begins one must hear that it is in vain";
}

TEST_P(InterruptedSteps, StillCallWorkflowsOnFastWhenTheServerEnds) {
    const workflows::WorkflowData document{.name = "called", .apps = {Node("start", "start-trigger")}};
    runs::StartRequest call = StartOf(document, runs::kFast);
    // The parent is a run whose step is at work, which makes this a call from within a workflow.
    call.parent.uid = StartWork();
    services_->runs.RefuseFast();
    EXPECT_NO_THROW(services_->runs.CreateExecution(call)) << "a refusal would be taken for the answer";
    call.kind = runs::StartKind::Child;
    EXPECT_THROW(services_->runs.CreateExecution(call), storage::Unavailable) << "its node tries again by itself";
}

// With neither a stop nor an ending server, an interrupted step is an ordinary failure, and its
// text becomes the error of the run.
TEST_P(InterruptedSteps, HaveFailedWhereNothingEnds) {
    const runs::Result end = End(Start({Node("work", kLongWork, {}, {{"gives_up", true}})}));
    EXPECT_EQ(end.status, runs::Status::Error);
    EXPECT_NE(end.error.find("cut off"), std::string::npos) << end.error;
}

RUN_ON_EACH_DATABASE(InterruptedSteps);

}  // namespace
}  // namespace server
