/*
 * Puts forms to people through a fully assembled server, once per kind of database, and checks
 * what rows, tasks and runs look like afterwards. The fixture opens a database, builds the
 * services on it and adds three users and a form. The tests then save a workflow through the saver
 * or start a run from nodes made by hand. Runs go on beside the test's thread, so a test polls for
 * an open task or waits for the run's end before it compares anything. Tasks are looked up under
 * the node id "ask", which the helpers share.
 */
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "accounts/messages/message.h"
#include "accounts/user.h"
#include "config/catalogues.h"
#include "runs/history/archive.h"
#include "server/tests/test_services.h"
#include "workflows/workflow_saver.h"
#include "workspace/forms/form_tasks.h"
#include "workspace/forms/forms.h"

namespace server {
namespace {

using namespace std::chrono_literals;
using Kind = storage::TestDatabase::Kind;
using workspace::FormInst;
using workspace::FormInstOperation;
using workspace::Task;

class FormsTest : public testing::TestWithParam<Kind> {
protected:
    void SetUp() override {
        // GTEST_SKIP returns from SetUp at once, so both optionals stay empty and the body of the
        // test is not run.
        if (GetParam() == Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        // The order counts: the services are built on the database, and users and form are written
        // through the services.
        home_.emplace(GetParam());
        services_.emplace(*home_);
        Database().Write([](storage::Connection& connection) {
            for (const char* name : {"ada", "bob", "eve"}) {
                accounts::User user{.name = name, .enabled = true};
                connection.Insert(user);
            }
        });
        form_ = Forms().AddForm({.name = "Order", .user = "ada", .project = "p", .jsonStr = "{}"});
    }

    storage::Database& Database() { return services_->assembly.databases->Main(); }
    workspace::Forms& Forms() { return services_->assembly.workspace.forms; }
    workspace::FormTasks& Tasks() { return services_->assembly.workspace.formTasks; }

    static workflows::AppData Node(std::string id, std::string kind, std::vector<std::string> next = {},
                                   json::Object parameters = {}) {
        return {.instId = id,
                .name = id,
                .template_ = std::move(kind),
                .positions = {0, 0},
                .connections = std::move(next),
                .parameters = std::move(parameters)};
    }
    // The id has to stay "ask", since TaskOf looks for the task under it. For the same reason a
    // document can hold one such node only.
    workflows::AppData Ask(json::Array people, std::string_view attr = "ALL", std::vector<std::string> next = {}) {
        return Node("ask", "form-task", std::move(next),
                    {{"form", form_}, {"members", std::move(people)}, {"attr", attr}});
    }
    // The first of the nodes follows the start.
    std::string Start(std::vector<workflows::AppData> nodes) {
        // The list must not be empty, because front() is read. The new node is built, with its
        // copy of the first id, before push_back can move the elements.
        nodes.push_back(Node("start", "start-trigger", {nodes.front().instId}));
        const workflows::WorkflowData document{.name = "forms", .apps = std::move(nodes)};
        return services_->runs.CreateExecution(StartOf(document, runs::kStandard));
    }

    // The open task of somebody, once there is one.
    Task TaskOf(const std::string& user, const std::string& uid) {
        // 10,000 tries with 2 ms between them give the run at least 20 seconds to reach the form.
        for (int tries = 0; tries < 10'000; ++tries, std::this_thread::sleep_for(2ms)) {
            // A task that is found may be closed already. Asking for an open one lets a caller get
            // the task of a second pass right after submitting the first.
            const auto task = Tasks().GetTask({user, ""}, uid, "ask");
            if (task && task->own.status == FormInstOperation::kOpen) return *task;
        }
        // ADD_FAILURE does not end the test, so the caller goes on with an empty task.
        ADD_FAILURE() << user << " has no task";
        return {};
    }
    // Ordering by id puts the rows in the order in which the node names its people: for {"eve",
    // "bob"} the first status is eve's.
    std::vector<std::int64_t> StatusesOf(const std::string& uid) {
        return Database().Read([&](storage::Connection& connection) {
            return connection.List<std::int64_t>(
                "select status from form_inst_operation where execution_uid=? order by id", uid);
        });
    }
    // Turns the callback of Await into a plain return value: get() blocks until the callback has
    // delivered a status, which also keeps the captured promise alive until then.
    runs::Status End(const std::string& uid) {
        std::promise<runs::Status> told;
        services_->runs.Await("p", uid, 20s, [&](const runs::Result& result) { told.set_value(result.status); });
        return told.get_future().get();
    }

    // Members are destroyed in reverse order, so the services go before the database they were
    // built on. Keep them declared this way round.
    std::optional<storage::TestDatabase> home_;
    std::optional<TestServices> services_;
    std::string form_;
};

// Saving a workflow links the form to the nodes that use it, saving it again replaces those links,
// and a form cannot be deleted while one is left.
TEST_P(FormsTest, LinksFollowTheirWorkflow) {
    auto& saver = services_->assembly.workflows.saver;
    const auto links = [&] {
        return Database().Read([](storage::Connection& connection) {
            return connection.List<std::string>("select node_id from form_workflow_map order by node_id");
        });
    };
    workflows::WorkflowData document{
        .name = "forms",
        .enabled = true,
        .engine = "standard",
        .apps = {Node("start", "form-trigger", {"ask"}, {{"form", form_}, {"members", json::Array{"ada", "bob"}}}),
                 Ask({"ada"}, "ALL", {"again"}), Node("again", "form-task", {}, {{"form", form_}})}};
    const workflows::Workflow stored = saver.CreateWorkflow("en", "p", "ada", document);
    EXPECT_EQ(stored.triggerToken, form_);
    EXPECT_EQ(Forms().GetWorkflowFormTriggerMap(stored.id).value().members, "ada;bob");
    EXPECT_EQ(links(), (std::vector<std::string>{"again", "ask", "start"}));
    // Three nodes use the form, but they belong to one workflow, which counts once.
    EXPECT_EQ(Forms().GetRelatedWorkflowForms("p", form_).size(), 1);
    // "ORD" finds "Order", so the search takes part of a name and ignores case, on both databases.
    EXPECT_EQ(Forms().GetFormList("p", "ORD", 0, 0).total, 1);

    // With the stored id the same document becomes a change of that workflow. Its trigger is no
    // longer a form, so the token is emptied and the links of "start" and "again" go.
    document.workflowId = stored.id;
    document.apps = {Node("start", "start-trigger", {"ask"}), Ask({"ada"})};
    EXPECT_EQ(saver.ModifyWorkflow("en", "p", "ada", document).triggerToken, "");
    EXPECT_EQ(links(), std::vector<std::string>{"ask"});
    // The link of "ask" still holds the form. Once the workflow is deleted, the same call
    // succeeds.
    EXPECT_THROW(Forms().DeleteForm("p", form_), base::Error);
    saver.DeleteWorkflow("p", "ada", {stored.id});
    Forms().DeleteForm("p", form_);
    EXPECT_FALSE(Forms().GetFormByUid(form_));
}

TEST_P(FormsTest, ARetryKeepsWhoHasSubmittedWhat) {
    const workflows::WorkflowData document{.name = "forms",
                                           .enabled = true,
                                           .engine = "standard",
                                           .apps = {Node("start", "form-trigger", {}, {{"form", form_}})}};
    const auto stored = services_->assembly.workflows.saver.CreateWorkflow("en", "p", "ada", document);
    const auto link = Forms().GetWorkflowFormTriggerMap(stored.id).value();
    const std::string first =
        Tasks().Start(link, Forms().GetForm("p", form_).value(), "bob", R"({"item":"tea","gift":true})", false);
    EXPECT_EQ(End(first), runs::Status::Done);
    runs::StartRequest repetition = runs::RepetitionOf(services_->runs.Reader().GetExecutionById("p", first).value());
    // The hook gets the uid of the new run and copies the submission of the first one to it. The
    // output below is read under the new uid, so it depends on this copy.
    repetition.extraWrite = [&](auto& connection, const std::string& uid) {
        workspace::FormTasks::CopyStart(connection, first, uid);
    };
    const std::string again = services_->runs.CreateExecution(std::move(repetition));
    EXPECT_EQ(End(again), runs::Status::Done);
    const json::Object output = Tasks().GetFormInst({"p", again, "start"}).value().Output(config::Catalogues(), "en");
    EXPECT_EQ(output.at("submitList").at(0).at("user"), "bob");
    EXPECT_EQ(output.at("submitList").at(0).at("submitData").at("item"), "tea");
    // Only the boolean gets a word, in the language asked for: true becomes "Yes", while "tea" is
    // not listed.
    EXPECT_EQ(output.at("submitList").at(0).at("words"), (json::Object{{"gift", "Yes"}}));
}

TEST_P(FormsTest, EachPassOfALoopAsksAnew) {
    auto ask = Ask({"ada"});
    // Two iterations mean two forms, one after the other, from the same node of the same run.
    ask.loopHandler = {.loopType = "for", .maxIteration = 2};
    const std::string uid = Start({ask});
    const Task first = TaskOf("ada", uid);
    EXPECT_TRUE(Tasks().Submit(first, "{}"));
    const Task second = TaskOf("ada", uid);
    EXPECT_NE(second.form.id, first.form.id);
    // The first form was answered in its own pass, so a late repetition must not count as the
    // answer to the second.
    EXPECT_FALSE(Tasks().Submit(first, "{}"));
    EXPECT_TRUE(Tasks().Submit(second, "{}"));
    EXPECT_EQ(End(uid), runs::Status::Done);
    EXPECT_EQ(Tasks().GetFormInstOperationList({"ada", "p"}, "AS", FormInstOperation::kSubmitted, 1, 0).total, 2);
    // Without a status to filter by, the latest task comes first.
    EXPECT_EQ(Tasks().GetFormInstOperationList({"ada", ""}, "", std::nullopt, 1, 0).list.at(0).id, second.own.id);

    // Purging the runs has to take the form rows with them.
    services_->assembly.runs.archive.purge.DeleteAllExecution();
    EXPECT_EQ(StatusesOf(uid).size(), 0);
}

TEST_P(FormsTest, TasksAndNoticesComeTogether) {
    // Nothing is waited for after bob's task is seen, so the notices must have been written no
    // later than the task.
    const Task task = TaskOf("bob", Start({Ask({"ada", "bob"})}));
    const auto notices = Database().Read(
        [](storage::Connection& connection) { return connection.Select<accounts::Message>("order by user"); });
    // An assertion that ends the test, because notices[1] is read next. Sorted by user, that one
    // is bob's.
    ASSERT_EQ(notices.size(), 2);
    EXPECT_EQ(notices[1].title, "You have a form task【ask: Order】");
    EXPECT_TRUE(notices[1].content.ends_with(workspace::PageOf(task.own)));
}

TEST_P(FormsTest, AStopAndASubmissionAtOnceLeaveNothingOpen) {
    for (int round = 0; round < 30; ++round) {
        const std::string uid = Start({Ask({"ada", "bob"}, "any")});
        const Task task = TaskOf("ada", uid);
        std::jthread stop([&] { services_->runs.StopExecution("p", uid); });
        // Shifts the submission against the stop from 0 to 1450 microseconds over the 30 rounds,
        // so that either may come first.
        std::this_thread::sleep_for(round * 50us);
        const bool counts = Tasks().Submit(task, "{}");
        ASSERT_TRUE(services_->closings.WaitFor(uid));
        // If the submission counts, ada has 1 and bob, who is no longer needed, -1. If the stop
        // came first, both have -100. A mixture would mean that the two had interfered.
        const auto expected = counts ? std::vector<std::int64_t>{1, -1} : std::vector<std::int64_t>{-100, -100};
        EXPECT_EQ(StatusesOf(uid), expected);
    }
}

// Nobody answers, so the clock wins the race. The run is done all the same, and the form that lost
// is closed as if stopped.
TEST_P(FormsTest, ALostRaceClosesTheForm) {
    const std::string uid = Start({Node("race", "event-gateway", {"ask", "clock"}), Ask({"ada"}),
                                   Node("clock", "interval", {}, {{"interval", 1}})});
    const Task task = TaskOf("ada", uid);
    EXPECT_EQ(End(uid), runs::Status::Done);
    EXPECT_EQ(StatusesOf(uid), std::vector<std::int64_t>{-100});
    EXPECT_EQ(Tasks().GetTask({"ada", ""}, uid, "ask").value().form.status, FormInst::kStop);
    EXPECT_FALSE(Tasks().Submit(task, "{}"));
}

TEST_P(FormsTest, NobodyWaitsForADeletedAccount) {
    const std::string both = Start({Ask({"eve", "bob"})});
    const std::string alone = Start({Ask({"eve"}, "ANY")});
    EXPECT_TRUE(Tasks().Submit(TaskOf("bob", both), "{}"));
    // Called for its waiting alone: eve must have her task before her account goes.
    TaskOf("eve", alone);
    Database().Write([](storage::Connection& connection) { connection.Delete<accounts::User>("where name='eve'"); });
    // The account was deleted directly in the table, so the withdrawal is called by hand.
    Tasks().WithdrawDeletedUsers();
    EXPECT_EQ(End(both), runs::Status::Done);
    // In the other run bob's answer is enough once eve is gone. Here nobody is left to answer, so
    // the step fails instead of waiting.
    EXPECT_EQ(End(alone), runs::Status::Error);
    EXPECT_EQ(StatusesOf(both), (std::vector<std::int64_t>{-1, 1}));
    EXPECT_EQ(End(Start({Ask({"eve"})})), runs::Status::Error);
}

// Both kinds are listed even where there is no MySQL; SetUp then skips those tests. The function
// supplies the suffix of the test names.
INSTANTIATE_TEST_SUITE_P(Databases, FormsTest, testing::Values(Kind::Sqlite, Kind::Mysql),
                         [](const auto& info) { return info.param == Kind::Sqlite ? "Sqlite" : "Mysql"; });

}  // namespace
}  // namespace server
