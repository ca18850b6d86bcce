/*
 * Checks what becomes of runs when their process ends or another process takes them over. The
 * database in `home_` outlives the services, so ending `services_` and building it anew on the
 * same `home_` stands for a process that dies and its successor, which knows only what was stored.
 * Other owners are played by writing to the rows of OpenRun. A live run is therefore saved before
 * its rows are touched, and the stored status is polled where no closing is waited for.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <thread>

#include "server/tests/test_services.h"

// A process may end between any two commits. Here it ends when a node has been woken and that is stored, but before the
// node has run.
namespace server {
namespace {

using namespace std::chrono_literals;

// Fails the reads of all threads but the test's own while it is `away`.
class Flaky final : public storage::Database {
public:
    // `away` is kept as a reference so that the test can end the outage while services run. It has
    // to outlive this object.
    Flaky(std::unique_ptr<Database> real, const std::atomic<bool>& away) : real_(std::move(real)), away_(away) {}

    void RunWriteLater(Job work, Done done, storage::Isolation isolation) override {
        real_->WriteLater(std::move(work), std::move(done), isolation);
    }
    void Prepare(const std::vector<storage::Table>& tables) override { real_->Prepare(tables); }

private:
    void RunRead(const Job& job) override {
        if (away_ && std::this_thread::get_id() != test_) throw storage::Unavailable("away");
        real_->Read(job);
    }
    void RunWrite(const Job& job, storage::Isolation isolation) override { real_->Write(job, isolation); }

    const std::unique_ptr<Database> real_;
    const std::atomic<bool>& away_;
    // The thread that builds the object counts as the test's own, so build it in the test body.
    const std::thread::id test_ = std::this_thread::get_id();
};

class Recovery : public testing::Test {
protected:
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

    std::string Start(const workflows::WorkflowData& document) {
        return services_->runs.CreateExecution(StartOf(document, document.engine));
    }

    // A run that the process has accepted and not begun.
    std::string LeaveOpen() {
        // The first services end before the second are built, so that only one process is at work
        // on `home_`. Afterwards `services_` is null, and a caller builds new ones before it uses
        // them.
        services_.reset();
        services_ = std::make_unique<TestServices>(home_, config::CmdFlag{.nodeMode = "crontab"});
        std::string uid = Start(Document(runs::kStandard, "do-nothing", {}));
        services_.reset();
        return uid;
    }

    // Brings node `b` to Waiting, stores that, wakes it, stores that too, and ends the process
    // there. The next one has 5s to end the run, which isn't enough for a node that starts its
    // waiting over.
    void ExpectToEnd(const workflows::WorkflowData& document) {
        const std::string uid = Start(document);
        const runs::RunPtr run = services_->runs.Owned().Find(uid);
        ASSERT_TRUE(run);
        // Other threads may change the ledger, hence the lock. The size comes first, as place 1
        // may be asked for only when both nodes are in.
        const auto waits = [&] {
            const std::lock_guard lock(run->mutex);
            return run->ledger.Size() == 2 && run->ledger.At(1) == runs::Ledger::State::Waiting;
        };
        for (int tries = 0; tries < 2000 && !waits(); ++tries) std::this_thread::sleep_for(5ms);
        ASSERT_TRUE(waits());
        ASSERT_TRUE(services_->runs.Owned().SaveNow(run));

        {
            const std::lock_guard lock(run->mutex);
            ASSERT_TRUE(run->Wake(1));
        }
        ASSERT_TRUE(services_->runs.Owned().SaveNow(run));
        services_.reset();
        services_ = std::make_unique<TestServices>(home_);
        EXPECT_TRUE(services_->closings.WaitFor(uid, 5s));
    }

    // Stands before `services_`, so it is destroyed after them: the services end while their
    // database is still there.
    const storage::TestDatabase home_;
    std::unique_ptr<TestServices> services_ = std::make_unique<TestServices>(home_);
};

TEST_F(Recovery, AnIntervalThatIsOverDoesNotBeginAgain) {
    ExpectToEnd(Document(runs::kStandard, "interval", {{"interval", 3600}}));
}

TEST_F(Recovery, NobodyWaitsForAChildThatIsGone) {
    auto child = workflows::MakeWorkflow("p", "u", Document(runs::kFast, "callback", {}), services_->types);
    child.enabled = true;
    const std::int64_t id = services_->workflows.Store(std::move(child), "", "u").id;
    ExpectToEnd(Document(runs::kStandard, "workflow-execute", {{"child_workflow_id", id}, {"operation", "sync"}}));
}

// The caller may try again, and what the run does outside would happen twice.
TEST_F(Recovery, ARunThatHasAnotherOwnerIsStoppedWhenItsCallerGetsATimeout) {
    const workflows::WorkflowData document = Document(runs::kStandard, "interval", {{"interval", 3600}});
    std::promise<bool> late;
    const std::string uid = services_->runs.Call(
        StartOf(document, document.engine),
        [&](const runs::Result& result) { late.set_value(result.IsLate() && result.timeout == 300ms); }, 300ms);
    const runs::RunPtr run = services_->runs.Owned().Find(uid);
    ASSERT_TRUE(run && services_->runs.Owned().SaveNow(run));
    // Plays another process that takes the run over: the owner changes and the fence rises by one.
    // The count of 1 shows that the row was there, which the save above made sure of.
    services_->assembly.databases->Main().Write([](storage::Connection& connection) {
        EXPECT_EQ(connection.Update<runs::OpenRun>("owner=999, fence=fence+1"), 1);
    });
    EXPECT_TRUE(late.get_future().get());
    const auto status = [&] { return services_->runs.Reader().GetExecutionById("p", uid).value().execution.status; };
    for (int tries = 0; tries < 1000 && !runs::IsFinal(runs::ToStatus(status())); ++tries)
        std::this_thread::sleep_for(5ms);
    EXPECT_EQ(status(), "stop");
}

TEST_F(Recovery, ARunThatHasAnotherOwnerAndHasAnsweredGoesOn) {
    const workflows::WorkflowData document = Document(runs::kStandard, "interval", {{"interval", 3600}});
    // The empty text is a case of its own: an answer may be empty, so `hasAnswered` has to decide
    // and not whether there is an output.
    for (const std::string output : {"tea", ""}) {
        std::promise<runs::Result> answer;
        const std::string uid = services_->runs.Call(
            StartOf(document, document.engine), [&](runs::Result result) { answer.set_value(std::move(result)); },
            300ms);
        const runs::RunPtr run = services_->runs.Owned().Find(uid);
        ASSERT_TRUE(run);
        // Without MarkDirty the second use, which takes the answer back, changes only the copy in
        // memory; the row keeps what was saved between the two.
        const auto set = [&](const std::string& text, bool has_answered) {
            const std::lock_guard lock(run->mutex);
            run->output = text;
            run->hasAnswered = has_answered;
            if (has_answered) run->MarkDirty();
        };
        set(output, true);
        ASSERT_TRUE(services_->runs.Owned().SaveNow(run));
        set("", false);  // only the other owner knows, and the row
        services_->assembly.databases->Main().Write([&](storage::Connection& connection) {
            // Names the uid because the run of the first round may still be open, and the count
            // would then be 2.
            EXPECT_EQ(connection.Update<runs::OpenRun>("owner=999, fence=fence+1 where uid=?", uid), 1);
        });
        const runs::Result result = answer.get_future().get();
        EXPECT_EQ(result.output, output);
        EXPECT_FALSE(result.IsLate() || result.IsUnclear());
        EXPECT_EQ(services_->runs.Reader().GetExecutionById("p", uid).value().execution.workflowOutput, output);
        EXPECT_EQ(services_->assembly.databases->Main().Read(
                      [](storage::Connection& connection) { return connection.Count<runs::RunSignal>(""); }),
                  0);
    }
}

// As after this process was frozen for a while.
TEST_F(Recovery, ACallerWhoseTimeIsOverHearsHowTheRunHasEndedInAnotherProcess) {
    const workflows::WorkflowData document = Document(runs::kStandard, "interval", {{"interval", 3600}});
    std::promise<runs::Result> answer;
    const std::string uid = services_->runs.Call(
        StartOf(document, document.engine), [&](runs::Result result) { answer.set_value(std::move(result)); }, 300ms);
    const runs::RunPtr run = services_->runs.Owned().Find(uid);
    ASSERT_TRUE(run && services_->runs.Owned().SaveNow(run));
    // Does what another owner does when it ends the run: no open row is left, and the status and
    // the output are stored. The copy in this process isn't told, so the "tea" below can only have
    // come from the row.
    services_->assembly.databases->Main().Write([&](storage::Connection& connection) {
        connection.Delete<runs::OpenRun>("where uid=?", uid);
        connection.Update<runs::Execution>("status='done', workflow_output='tea' where uid=?", uid);
    });
    const runs::Result result = answer.get_future().get();
    EXPECT_EQ(result.output, "tea");
    EXPECT_FALSE(result.IsLate() || result.IsUnclear());
}

TEST_F(Recovery, ARunFromBeforeThereWereOwnersGoesOn) {
    const std::string uid = LeaveOpen();
    // The empty condition deletes the rows of all open runs. Only the execution itself is left to
    // show that a run hasn't ended.
    home_.Open()->Write([](storage::Connection& connection) { connection.Delete<runs::OpenRun>(""); });
    TestServices services(home_);
    EXPECT_TRUE(services.closings.WaitFor(uid));
}

TEST_F(Recovery, ARunWhoseOwnersKeepVanishingEndsAsFailed) {
    // `frees` is set to 3, 4 and 5 to find the edge: with 3 the next process still takes the run
    // and ends it as done, from 4 on it ends as error.
    for (const auto& [frees, status] : {std::pair(3, "done"), {4, "error"}, {5, "error"}}) {
        const std::string uid = LeaveOpen();
        home_.Open()->Write(
            [&](storage::Connection& connection) { connection.Update<runs::OpenRun>("owner=1, frees=?", frees); });
        services_ = std::make_unique<TestServices>(home_);
        const auto stored = [&] {
            return services_->runs.Reader().GetExecutionById("p", uid).value().execution.status;
        };
        for (int tries = 0; tries < 1000 && !runs::IsFinal(runs::ToStatus(stored())); ++tries)
            std::this_thread::sleep_for(5ms);
        EXPECT_EQ(stored(), status) << frees;
    }
}

TEST_F(Recovery, ARunOutlastsADatabaseOutageAtTheStart) {
    const std::string uid = LeaveOpen();
    std::atomic<bool> away = true;
    TestServices services(home_.Folder(), std::make_unique<Flaky>(home_.Open(), away));
    EXPECT_FALSE(services.closings.WaitFor(uid, 100ms));
    away = false;
    ASSERT_TRUE(services.closings.WaitFor(uid));
    EXPECT_EQ(services.runs.Reader().Load("p", uid)->status, runs::Status::Done);
}

TEST_F(Recovery, ARunThatCantBeReadEndsAndKeepsNoOtherBack) {
    const std::string broken = LeaveOpen();
    auto database = home_.Open();
    database->Write([&](storage::Connection& connection) {
        // The copy is taken while the row is still whole. It gets a uid of its own by a "0" at the
        // end, and its id is cleared so that it doesn't claim the first row's.
        runs::Execution sound = connection.Find<runs::Execution>("where uid=?", broken).value();
        sound.id = 0;
        sound.uid = broken + "0";
        connection.Insert(sound);
        runs::OpenRun open{.uid = sound.uid, .project = "p", .due = 1};
        connection.Insert(open);
        connection.Update<runs::Execution>("apps='{' where uid=?", broken);
    });
    TestServices services(home_);
    EXPECT_TRUE(services.closings.WaitFor(broken + "0"));
    const auto status = [&] { return services.runs.Reader().GetExecutionById("p", broken).value().execution.status; };
    for (int tries = 0; tries < 1000 && status() != "error"; ++tries) std::this_thread::sleep_for(5ms);
    EXPECT_EQ(status(), "error");
}

TEST_F(Recovery, AChildThatIsGoneCountsAsEndedThoughItsParentHasEnded) {
    services_.reset();
    // The rows are written while no services run, so they are found at the start. Neither "1" nor
    // "2" gets an execution here: the link and the open row of the child are all there is.
    home_.Open()->Write([](storage::Connection& connection) {
        runs::SubExecution link{.pUid = "1", .pNodeId = "b", .cUid = "2"};
        connection.Insert(link);
        runs::OpenRun child{.uid = "2", .project = "p", .owner = 1, .fast = true};
        connection.Insert(child);
    });
    services_ = std::make_unique<TestServices>(home_);
    const auto ended = [&] {
        return home_.Open()->Read([](storage::Connection& connection) {
            return connection.Count<runs::SubExecution>("where c_status='done'");
        });
    };
    for (int tries = 0; tries < 1000 && ended() == 0; ++tries) std::this_thread::sleep_for(5ms);
    EXPECT_EQ(ended(), 1);
}

}  // namespace
}  // namespace server
