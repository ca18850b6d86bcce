#include "workflows/workflow_saver.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <set>
#include <thread>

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
    void Check(Change& change) override {
        if (change.after && change.after->name == "refused") throw base::Error(base::codes::kInvalidParams, "mend it");
    }
    void Write(storage::Connection& connection, const Change& change) override {
        connection.Delete<API>("where workflow_id=?", change.Id());
        if (!change.after) return;
        API row{.workflowId = change.Id(), .name = change.after->name, .enabled = change.IsLive()};
        connection.Insert(row);
        if (change.after->name == "broken") throw base::Error(base::codes::kInternal, "disk full");
    }
    void Follow(const Change& change) override {
        if (change.IsLive()) live.insert(change.Id());
        else live.erase(change.Id());
        if (fails) throw base::Error(base::codes::kInternal, "no memory");
    }

    std::set<std::int64_t> live;
    bool fails = false;
};

class SavingTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        databases_->Main().Prepare(Tables());
        workflows_ = std::make_unique<Workflows>(*databases_);
        saver_ = std::make_unique<WorkflowSaver>(*databases_, state_, *workflows_, TestTypes());
        saver_->Bind(first_);
        saver_->Bind(last_);
    }

    static WorkflowData Document(const std::string& name, std::int64_t id = 0) {
        return {.workflowId = id,
                .name = name,
                .enabled = true,
                .apps = {{.instId = "a", .name = "a", .template_ = "start-trigger"}}};
    }
    std::int64_t Create(const std::string& name) { return saver_->CreateWorkflow("en", "p", "ann", Document(name)).id; }
    std::string FailureOfSaving(const std::string& name, std::int64_t id) {
        return FailureOf([&] { saver_->ModifyWorkflow("en", "p", "bob", Document(name, id)); });
    }
    // Everything that a person or a trigger would find.
    std::string State() {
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

    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
    state::Bundle state_;
    std::unique_ptr<Workflows> workflows_;
    std::unique_ptr<WorkflowSaver> saver_;
    Thing first_;
    Thing last_;
};
ON_EACH_DATABASE(SavingTest);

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

TEST_P(SavingTest, WorkflowsOfDeletedProjectsAreSwitchedOff) {
    databases_->Main().Prepare(accounts::Tables());
    const std::int64_t orphan = Create("one");
    const std::int64_t second = Create("two");
    const std::int64_t kept = saver_->CreateWorkflow("en", "q", "ann", Document("elsewhere")).id;
    databases_->Main().Write([](storage::Connection& connection) {
        accounts::Project project{.uuid = "q"};
        connection.Insert(project);
    });
    first_.fails = true;
    saver_->DisableOrphans();
    EXPECT_EQ(last_.live, std::set{kept});
    EXPECT_FALSE(workflows_->IsWorkflowEnable(orphan));
    EXPECT_FALSE(workflows_->IsWorkflowEnable(second));
    EXPECT_TRUE(workflows_->IsWorkflowEnable(kept));
}

TEST_P(SavingTest, WhatFailsLeavesEverythingAsItWas) {
    const std::int64_t id = Create("good");
    const std::string before = State();
    for (const auto& [name, failure] : {std::pair("refused", "requestError.invalidParams: mend it"),
                                        std::pair("broken", "internalError: disk full")}) {
        EXPECT_EQ(FailureOfSaving(name, id), failure);
        EXPECT_EQ(FailureOf([&] { Create(name); }), failure);
    }
    EXPECT_EQ(FailureOf([&] { saver_->ModifyWorkflow("en", "q", "eve", Document("mine", id)); }),
              "permissionDenied: permissionDenied");
    EXPECT_EQ(State(), before);
    EXPECT_EQ(first_.live, std::set{id});
    EXPECT_EQ(FailureOfSaving("better", id), "");
}

TEST_P(SavingTest, AFailingBindingStopsNoOther) {
    first_.fails = true;
    EXPECT_EQ(FailureOf([&] { Create("good"); }), "internalError: no memory");
    EXPECT_EQ(last_.live, std::set<std::int64_t>{1});
    EXPECT_EQ(workflows_->GetWorkflow(1).value().name, "good");
}

TEST_P(SavingTest, WorkflowsAreDeletedTogether) {
    const std::vector ids = {Create("one"), Create("two"), Create("three")};
    databases_->Main().Write([&](storage::Connection& connection) {
        connection.Update<Workflow>("apps=? where id=?", "no document", ids[1]);
    });
    saver_->DeleteWorkflow("q", "eve", ids);
    EXPECT_EQ(first_.live.size(), 3U);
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
    people.clear();
    const auto versions = workflows_->GetWorkflowVersionList(id, 100, 0);
    EXPECT_EQ(versions.total, 21);
    const auto current = Each(versions.list, &WorkflowVersion::isCurrent);
    EXPECT_EQ(std::ranges::count(current, true), 1);
    const Workflow stored = workflows_->GetWorkflow(id).value();
    EXPECT_EQ(stored.currentVersion, 21);
    EXPECT_EQ(stored.name, versions.list.front().name);
    const bool live = databases_->Main().Read([&](storage::Connection& connection) {
        return connection.Value<bool>("select enabled from api where workflow_id=?", id).value();
    });
    EXPECT_EQ(live, stored.enabled);
    EXPECT_EQ(first_.live.contains(id), stored.enabled);
}

}  // namespace
}  // namespace workflows
