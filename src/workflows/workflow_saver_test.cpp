/*
 * Runs WorkflowSaver against the databases of the test parameter and compares what it leaves
 * behind in three places: the workflow rows, the rows of the api table and the sets of live ids.
 * Two test bindings are bound to one saver, so a test can let one of them fail or interfere and
 * watch the other. Their Prepare, Check, Write and Follow are called by the saver, never by a
 * test. SetUp must have set a binding's pointer to the stored workflows before the first save,
 * because Follow reads through it. The tests change rows directly in the database where they need
 * a state that the saver itself wouldn't produce.
 */
#include "workflows/workflow_saver.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <functional>
#include <mutex>
#include <set>
#include <thread>
#include <utility>

#include "accounts/projects/project.h"
#include "accounts/schema.h"
#include "accounts/test_accounts.h"
#include "workflows/bindings/published_apis.h"
#include "workflows/document/test_types.h"
#include "workflows/schema.h"

namespace workflows {
namespace {

using accounts::Each;
using accounts::FailureOf;

// A test binding: it has a row for each workflow, and fails where a test wants it to.
class Thing final : public Binding {
public:
    // The hook runs without the mutex, so a test's hook may itself call the saver, which leads
    // back into this method and into Follow.
    void Prepare(Change& change) override {
        if (prepare) prepare(change);
    }
    // `after` is empty when a workflow is deleted, so there is nothing to refuse then.
    void Check(Change& change) override {
        if (change.after && change.after->name == "refused") throw base::Error(base::codes::kInvalidParams, "mend it");
    }
    // Deleting first makes a repeated write harmless. Both bindings write to the same table, so
    // the second one replaces the row of the first, and a workflow ends up with one row instead of
    // two. The "broken" failure comes after the insert on purpose: a test can then see that the
    // row already written disappears with the rest of the transaction.
    void Write(storage::Connection& connection, const Change& change) override {
        connection.Delete<API>("where workflow_id=?", change.Id());
        if (!change.after) return;
        API row{.workflowId = change.Id(), .name = change.after->name, .enabled = change.IsLive()};
        connection.Insert(row);
        if (change.after->name == "broken") throw base::Error(base::codes::kInternal, "disk full");
    }
    void PassOn(storage::Connection& connection) override { NameAuthors(connection, "api"); }
    // Asks for the stored state instead of trusting the change. The question and the update of the
    // set share one lock; otherwise a thread with an older answer could overwrite a newer one. The
    // failure is thrown only after the set is up to date, so `fails` simulates a binding that did
    // its work and still reports an error.
    void Follow(const Change& change) override {
        const std::lock_guard lock(mutex);
        if (workflows->IsWorkflowEnable(change.Id())) live.insert(change.Id());
        else live.erase(change.Id());
        if (fails) throw base::Error(base::codes::kInternal, "no memory");
    }

    Workflows* workflows = nullptr;
    std::mutex mutex;
    std::set<std::int64_t> live;
    std::function<void(Change&)> prepare;
    bool fails = false;
};

// Each test gets a fresh database, in which the first workflow has the id 1.
class SavingTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    // The order matters: the tables must exist before anything is stored, and the saver refers to
    // the databases and the workflows made before it. A skipped test leaves the pointers null, but
    // then its body doesn't run.
    void SetUp() override {
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        databases_->Main().Prepare(Tables());
        workflows_ = std::make_unique<Workflows>(*databases_);
        saver_ = std::make_unique<WorkflowSaver>(*databases_, state_, *workflows_, TestTypes());
        first_.workflows = last_.workflows = workflows_.get();
        saver_->Bind(first_);
        saver_->Bind(last_);
    }

    // A small document with a single start node, switched on. The id 0 stands for a workflow that
    // isn't stored yet.
    static WorkflowData Document(const std::string& name, std::int64_t id = 0) {
        return {.workflowId = id,
                .name = name,
                .enabled = true,
                .apps = {{.instId = "a", .name = "a", .template_ = "start-trigger"}}};
    }
    std::int64_t Create(const std::string& name) { return saver_->CreateWorkflow("en", "p", "ann", Document(name)).id; }
    // Saves as another person than the one who created the workflow. The result is "" when the
    // save succeeds.
    std::string FailureOfSaving(const std::string& name, std::int64_t id) {
        return FailureOf([&] { saver_->ModifyWorkflow("en", "p", "bob", Document(name, id)); });
    }
    // Everything that a person or a trigger would find.
    std::string State() {
        // One text for everything makes two states comparable with a single EXPECT_EQ. Of the
        // versions only the number counts, which is enough to notice one that was added or lost.
        return databases_->Main().Read([](storage::Connection& connection) {
            json::Array rows;
            for (const Workflow& row : connection.Select<Workflow>("order by id"))
                rows.push_back({row.id, row.name, row.user, row.enabled, row.currentVersion});
            for (const API& row : connection.Select<API>("order by workflow_id"))
                rows.push_back({row.workflowId, row.name, row.enabled});
            rows.emplace_back(connection.Count<WorkflowHistory>(""));
            return json::Text(rows);
        });
    }

    // Members are destroyed in reverse order, so the saver goes before the workflows, and these go
    // before the databases they refer to.
    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
    state::Bundle state_;
    std::unique_ptr<Workflows> workflows_;
    std::unique_ptr<WorkflowSaver> saver_;
    Thing first_;
    Thing last_;
};
ON_EACH_DATABASE(SavingTest);

// The row is damaged behind the saver's back while the workflow is on. The first call switches it
// off and succeeds in spite of the damage; the second would switch it on again, and only then is
// the stored definition checked.
TEST_P(SavingTest, WhateverIsStoredCanBeSwitchedOffButNotOn) {
    for (const auto& [damage, failure] :
         {std::pair("name='refused'", "mend it"),
          std::pair("engine='turbo'", R"(invalid engine "turbo": use "fast" or "standard")")}) {
        const std::int64_t id = Create("good");
        databases_->Main().Write([&](storage::Connection& connection) {
            connection.Update<Workflow>(std::string(damage) + " where id=?", id);
        });
        EXPECT_FALSE(saver_->EnabledWorkflow("p", "ann", id));
        EXPECT_EQ(FailureOf([&] { saver_->EnabledWorkflow("p", "ann", id); }),
                  std::string("requestError.invalidParams: ") + failure);
    }
}

TEST_P(SavingTest, ASaveThatNamesItsVersionReplacesNoNewerOneAndTurnsNoSwitch) {
    const std::int64_t id = Create("first");
    const auto save = [&](const std::string& name, std::int64_t version) {
        return saver_->ModifyWorkflow("en", "p", "bob", Document(name, id), {.version = version});
    };
    // Switches the workflow off. The document saved next says `enabled = true`, but a save that
    // names its version must leave the switch off.
    saver_->EnabledWorkflow("p", "ann", id);
    const Workflow second = save("second", 1);
    EXPECT_EQ(std::pair(second.currentVersion, second.enabled), std::pair(std::int64_t{2}, false));
    // Version 2 is current by now, so a save based on version 1 is refused. The next save names
    // version 1 too, yet passes because its document is the one already stored.
    EXPECT_EQ(FailureOf([&] { save("mine", 1); }).substr(0, 20), "requestError.changed");
    // Who repeats a request finds his own document.
    EXPECT_EQ(save("second", 1).currentVersion, 2);
    // Somebody is quicker while the save asks the outside.
    last_.prepare = [&](const Change& change) {
        if (change.after->name == "slow") saver_->ModifyWorkflow("en", "p", "ann", Document("quick", id));
    };
    EXPECT_EQ(FailureOf([&] { save("slow", 2); }).substr(0, 20), "requestError.changed");
    EXPECT_EQ(workflows_->GetWorkflowNameById(id), "quick");
}

TEST_P(SavingTest, AnHeirIsNamedByAllRowsAndMakesNoVersionWithoutAChange) {
    // The accounts' tables are needed here because the test inserts a project.
    databases_->Main().Prepare(accounts::Tables());
    const std::int64_t id = Create("left behind");
    databases_->Main().Write([&](storage::Connection& connection) {
        accounts::Project project{.uuid = "p", .user = "eve"};
        connection.Insert(project);
        saver_->PassOn(connection);
        EXPECT_EQ(Each(connection.Select<API>(""), &API::user), std::vector<std::string>{"eve"});
    });
    // The same document saved by the new owner must still count as version 1, although version 1
    // was made by ann.
    const Workflow saved = saver_->ModifyWorkflow("en", "p", "eve", Document("left behind", id));
    EXPECT_EQ(std::pair(saved.user, saved.currentVersion), std::pair(std::string("eve"), std::int64_t{1}));
}

TEST_P(SavingTest, WorkflowsOfDeletedProjectsAreSwitchedOff) {
    databases_->Main().Prepare(accounts::Tables());
    const std::int64_t orphan = Create("one");
    const std::int64_t second = Create("two");
    const std::int64_t kept = saver_->CreateWorkflow("en", "q", "ann", Document("elsewhere")).id;
    // Only project "q" gets a row, which makes both workflows of "p" orphans.
    databases_->Main().Write([](storage::Connection& connection) {
        accounts::Project project{.uuid = "q"};
        connection.Insert(project);
    });
    // The first binding fails for each workflow it follows. The second must still hear of both
    // orphans, and the failure at one orphan must not keep the other switched on.
    first_.fails = true;
    saver_->DisableOrphans();
    EXPECT_EQ(last_.live, std::set{kept});
    EXPECT_FALSE(workflows_->IsWorkflowEnable(orphan));
    EXPECT_FALSE(workflows_->IsWorkflowEnable(second));
    EXPECT_TRUE(workflows_->IsWorkflowEnable(kept));
}

TEST_P(SavingTest, AStartThatAnEarlierVersionRegisteredStaysLive) {
    databases_->Main().Prepare(accounts::Tables());
    // Node ids are the positions at creation, so `order` shows how nodes were moved: "120" means
    // that node 0 went behind nodes 1 and 2, while "01" means that nothing moved.
    const struct {
        std::vector<std::string> kinds;  // of the nodes 0, 1, ...
        std::string order;
        bool registered;
    } cases[] = {{{"crontab", "error-trigger", "crontab"}, "120", true},  // the first schedule fired
                 {{"crontab", "sync-api"}, "01", true},
                 {{"sync-api", "sync-api"}, "01", true},  // the second address was published
                 {{"crontab", "error-trigger"}, "01", false}};
    std::vector<std::int64_t> ids;
    for (const auto& one : cases) {
        WorkflowData document = Document("w");
        document.apps.clear();
        for (const std::string& kind : one.kinds)
            document.apps.push_back({.instId = std::to_string(document.apps.size()), .template_ = kind});
        ids.push_back(saver_->CreateWorkflow("en", "p", "ann", document).id);
    }
    // With all rows gone, a row found below can only come from KeepEarlierStarts. The last case
    // must stay without one.
    databases_->Main().Write([](storage::Connection& connection) { connection.Delete<API>(""); });
    saver_->KeepEarlierStarts();
    for (std::size_t at = 0; at < ids.size(); ++at) {
        std::string order;
        const auto document = workflows_->GetWorkflowData(ids[at]);
        for (const AppData& app : document->apps) order += app.instId;
        EXPECT_EQ(order, cases[at].order);
        const auto rows = databases_->Main().Read(
            [&](storage::Connection& connection) { return connection.Count<API>("where workflow_id=?", ids[at]); });
        EXPECT_EQ(rows == 1, cases[at].registered) << order;
    }
    // A second run must change nothing, neither the order of the nodes nor the number of versions.
    const std::string kept = State();
    saver_->KeepEarlierStarts();
    EXPECT_EQ(State(), kept);
    // Going back to the version from before that, and then to the one that it made.
    for (const std::int64_t version : {1, 2}) {
        // The save in between has a single node "a", so a last node "0" can only come from the
        // rollback. Version 1 was stored in the order 0, 1, 2 and must nevertheless come back with
        // node 0 at the end.
        saver_->ModifyWorkflow("en", "p", "ann", Document("between", ids[0]));
        saver_->RollbackWorkflowVersion("p", "ann", ids[0], version);
        EXPECT_EQ(workflows_->GetWorkflowData(ids[0])->apps.back().instId, "0") << version;
    }
}

TEST_P(SavingTest, WhatFailsLeavesEverythingAsItWas) {
    const std::int64_t id = Create("good");
    const std::string before = State();
    // "refused" fails in Check, before anything is written; "broken" fails in Write, after the row
    // of the api table was inserted. Both are tried on an existing workflow and on a new one.
    for (const auto& [name, failure] : {std::pair("refused", "requestError.invalidParams: mend it"),
                                        std::pair("broken", "internalError: disk full")}) {
        EXPECT_EQ(FailureOfSaving(name, id), failure);
        EXPECT_EQ(FailureOf([&] { Create(name); }), failure);
    }
    EXPECT_EQ(FailureOf([&] { saver_->ModifyWorkflow("en", "q", "eve", Document("mine", id)); }),
              "permissionDenied: permissionDenied");
    EXPECT_EQ(State(), before);
    EXPECT_EQ(first_.live, std::set{id});
    // An ordinary save must still work after the failures.
    EXPECT_EQ(FailureOfSaving("better", id), "");
}

// Whoever waits for an answer from outside lets others change the same workflow, and then goes on from there.
TEST_P(SavingTest, APreparationHoldsUpNobodyAndSeesWhatIsStored) {
    const std::int64_t id = Create("good");
    std::vector<std::string> seen;
    bool is_colleague = false;
    // The saves and switches made in here call the hook again. The flag lets those inner calls
    // return at once, and only the outer call reaches the line that clears it.
    last_.prepare = [&](const Change& change) {
        if (std::exchange(is_colleague, true)) return;
        seen.push_back(fmt::format("{} {}", change.before->name, change.before->enabled));
        // After the first preparation the workflow is switched off, after the second it is
        // renamed. Each time the outer save finds another stored state than it prepared for and
        // prepares again, so the third call sees "better true" and the save goes through.
        if (seen.size() == 1) saver_->EnabledWorkflow("p", "ann", id);
        if (seen.size() == 2) saver_->ModifyWorkflow("en", "p", "ann", Document("better", id));
        is_colleague = false;
    };
    saver_->ModifyWorkflow("en", "p", "ann", Document("best", id));
    EXPECT_EQ(seen, (std::vector<std::string>{"good true", "good false", "better true"}));
    EXPECT_EQ(workflows_->GetWorkflow(id)->name, "best");
    // The versions are "good", "better" and "best". Switching off made none.
    EXPECT_EQ(workflows_->GetWorkflowVersionList(id, 0, 0).total, 3);
}

TEST_P(SavingTest, TheDocumentSaysWhetherFastRunsAreStored) {
    databases_->Main().Prepare(accounts::Tables());
    // The setting is kept in three places: the row, its version and the text of the document. They
    // must agree.
    const auto stored = [&](std::int64_t id) {
        const Workflow row = workflows_->GetWorkflow(id).value();
        return std::vector{row.storeInDb, workflows_->GetWorkflowVersion(id, 1)->storeInDb,
                           workflows_->GetWorkflowData(id)->storeInDb};
    };
    const struct {
        const char* engine;
        bool wanted;
        bool result;
    } cases[] = {{"fast", false, false}, {"fast", true, true}, {"standard", false, true}};
    std::vector<std::int64_t> ids;
    for (const auto& one : cases) {
        WorkflowData document = Document("w");
        document.engine = one.engine;
        document.storeInDb = one.wanted;
        ids.push_back(saver_->CreateWorkflow("en", "p", "ann", document).id);
        EXPECT_EQ(stored(ids.back()), std::vector(3, one.result)) << one.engine;
        // What people get and save again stays what it is.
        saver_->ModifyWorkflow("en", "p", "ann", workflows_->GetWorkflowData(ids.back()).value());
        EXPECT_EQ(stored(ids.back()), std::vector(3, one.result)) << one.engine;
    }
    // Only the columns are overwritten; the texts still say what was wanted. MendStoreInDb must
    // therefore bring back false for the first case and leave true for the others.
    databases_->Main().Write([](storage::Connection& connection) {
        connection.Update<Workflow>("store_in_db=?", true);
        connection.Update<WorkflowHistory>("store_in_db=?", true);
    });
    workflows_->MendStoreInDb();
    for (std::size_t at = 0; at < ids.size(); ++at) EXPECT_EQ(stored(ids[at]), std::vector(3, cases[at].result));
}

TEST_P(SavingTest, AFailingBindingStopsNoOther) {
    first_.fails = true;
    // The caller hears of the failure, but bindings follow only what is already stored, so the
    // workflow exists all the same.
    EXPECT_EQ(FailureOf([&] { Create("good"); }), "internalError: no memory");
    EXPECT_EQ(last_.live, std::set<std::int64_t>{1});
    EXPECT_EQ(workflows_->GetWorkflow(1).value().name, "good");
}

TEST_P(SavingTest, WorkflowsAreDeletedTogether) {
    const std::vector ids = {Create("one"), Create("two"), Create("three")};
    // A workflow whose text can't be read must still be deletable.
    databases_->Main().Write([&](storage::Connection& connection) {
        connection.Update<Workflow>("apps=? where id=?", "no document", ids[1]);
    });
    // The ids belong to project "p", so a call for "q" deletes nothing and reports no error.
    saver_->DeleteWorkflow("q", "eve", ids);
    EXPECT_EQ(first_.live.size(), 3U);
    // An id given twice and an id that doesn't exist are both passed over.
    saver_->DeleteWorkflow("p", "ann", {ids[1], ids[0], ids[1], 4711});
    EXPECT_EQ(first_.live, std::set{ids[2]});
    EXPECT_FALSE(workflows_->GetWorkflow(ids[0]) || workflows_->GetWorkflow(ids[1]));
    EXPECT_EQ(workflows_->GetWorkflowVersionList(ids[0], 0, 0).total, 1);  // old runs still need it
}

TEST_P(SavingTest, ChangesAtTheSameTimeFollowEachOther) {
    const std::int64_t id = Create("good");
    std::vector<std::jthread> people;
    for (int person = 0; person < 4; ++person)
        people.emplace_back([&, person] {
            for (int turn = 0; turn < 5; ++turn) {
                saver_->EnabledWorkflow("p", "ann", id);
                saver_->ModifyWorkflow("en", "p", "ann", Document(fmt::format("{}-{}", person, turn), id));
                saver_->EnabledWorkflow("p", "ann", id);
            }
        });
    // Destroying a jthread joins it, so everything below sees the final state.
    people.clear();
    const auto versions = workflows_->GetWorkflowVersionList(id, 100, 0);
    // One creation and 4 * 5 saves with different names make 21 versions; the switches add none.
    EXPECT_EQ(versions.total, 21);
    const auto current = Each(versions.list, &WorkflowVersion::isCurrent);
    EXPECT_EQ(std::ranges::count(current, true), 1);
    const Workflow stored = workflows_->GetWorkflow(id).value();
    EXPECT_EQ(stored.currentVersion, 21);
    EXPECT_EQ(stored.name, versions.list.front().name);
    const bool live = databases_->Main().Read([&](storage::Connection& connection) {
        return connection.Value<bool>("select enabled from api where workflow_id=?", id).value();
    });
    // Whether the workflow ends up on or off depends on how the threads interleave. What is
    // certain is that the api row and the live set agree with the stored row.
    EXPECT_EQ(live, stored.enabled);
    EXPECT_EQ(first_.live.contains(id), stored.enabled);
}

}  // namespace
}  // namespace workflows
