/*
 * Checks the storing, listing and parsing of workflows against the databases that the test
 * parameter names. SetUp gives each test its own database with a Workflows over it, and the tests
 * fill it through Save, which turns a document into a Workflow and stores it. Two tests use
 * threads to show that versions get no gaps and that parsed documents can be shared. Execute
 * changes rows without going through Workflows, so that a test can tell what still comes from a
 * cache or set up a state by hand.
 */
#include "workflows/workflows.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "accounts/test_accounts.h"
#include "base/crypto/crypto.h"
#include "workflows/definitions.h"
#include "workflows/document/test_types.h"
#include "workflows/schema.h"

namespace workflows {
namespace {

using accounts::Each;
using accounts::FailureOf;

class WorkflowsTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        // A skip in SetUp returns at once and keeps the body of the test from running, so the
        // pointers below may stay null.
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        databases_->Main().Prepare(Tables());
        workflows_ = std::make_unique<Workflows>(*databases_);
    }

    static WorkflowData Document(const std::string& name, const std::string& kind = "start-trigger") {
        // Node "a" refers to a node "b" that isn't in the document. That is enough to see which
        // nodes an expression is found to use.
        WorkflowData document = ReadDocument(R"({"apps":[{"instId":"a","parameters":{"text":"{{b.output.0}}"}}]})");
        document.name = name;
        document.apps[0].template_ = kind;
        return document;
    }
    // A document without a workflowId becomes a new workflow, and one that has it changes that
    // workflow. "ann" is the workflow's user, while "bob" and "why" are kept with the version as
    // its creator and summary.
    Workflow Save(const WorkflowData& document, const std::string& project = "p") {
        return workflows_->Store(MakeWorkflow(project, "ann", document, TestTypes()), "why", "bob");
    }
    void Execute(std::string_view sql) {
        databases_->Main().Write([&](storage::Connection& connection) { connection.Execute(sql); });
    }

    // Members are destroyed from the last to the first: the workflows go before the databases they
    // were built on, and these before the home that opened them.
    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
    std::unique_ptr<Workflows> workflows_;
};
ON_EACH_DATABASE(WorkflowsTest);

TEST_P(WorkflowsTest, KeepsAVersionOfEachChange) {
    auto document = Document("one");
    // Neither this value nor the next survives the save: the loaded document has an empty
    // startAppInstId and isInLoop is false again.
    document.startAppInstId = "a";
    document.apps[0].isInLoop = true;  // no longer true
    const Workflow first = Save(document);
    EXPECT_EQ(first.currentVersion, 1);
    EXPECT_EQ(first.engine, "standard");
    EXPECT_EQ(first.triggerApp, "start-trigger");
    // The hash is taken over name, project, trigger and engine, joined without separators, and
    // then the text of the apps. Here the first part is "one" + "p" + "start-trigger" +
    // "standard".
    EXPECT_EQ(first.md5, base::MD5("onepstart-triggerstandard" + first.apps));

    // What a person gets back in the editor and saves unchanged is the same definition.
    auto loaded = workflows_->GetWorkflowData(first.id).value();
    EXPECT_EQ(loaded.workflowId, first.id);
    EXPECT_EQ(loaded.mode, "trigger");
    EXPECT_EQ(loaded.startAppInstId, "");
    EXPECT_FALSE(loaded.apps[0].isInLoop);
    // Worked out from the expression {{b.output.0}}, since the document itself never listed "b".
    EXPECT_EQ(loaded.apps[0].exprNodeList, std::vector<std::string>{"b"});
    EXPECT_EQ(Save(loaded).currentVersion, 1);

    loaded.desc = "changed";
    EXPECT_EQ(Save(loaded).currentVersion, 2);
    EXPECT_EQ(workflows_->GetWorkflow(first.id)->currentVersion, 2);
    // A limit of 0 means no limit, so both versions come back, the newest first.
    const auto versions = workflows_->GetWorkflowVersionList(first.id, 0, 0);
    EXPECT_EQ(versions.total, 2);
    EXPECT_EQ(Each(versions.list, &WorkflowVersion::version), (std::vector<std::int64_t>{2, 1}));
    EXPECT_EQ(Each(versions.list, &WorkflowVersion::isCurrent), (std::vector<bool>{true, false}));
    const auto old = workflows_->GetWorkflowVersion(first.id, 1).value();
    EXPECT_EQ(old.apps, first.apps);
    EXPECT_EQ(old.md5, first.md5);
    EXPECT_EQ(old.user, "ann");
    EXPECT_EQ(old.createdBy, "bob");
    EXPECT_EQ(old.changeSummary, "why");
    EXPECT_EQ(workflows_->GetWorkflowAppsFromMd5(first.md5), first.apps);
    EXPECT_EQ(workflows_->GetWorkflowAppsFromMd5("gone"), std::nullopt);

    // Another project can't overwrite it.
    EXPECT_EQ(FailureOf([&] { Save(loaded, "other"); }), "requestError.notExist: requestError.notExist");
    // The refused save must not have moved the workflow either.
    EXPECT_EQ(workflows_->GetWorkflowProjectById(first.id), "p");
}

TEST_P(WorkflowsTest, NumbersVersionsWithoutGapsWhenManySaveAtOnce) {
    auto document = Document("one");
    // With the id set, the threads below all change this one workflow, which already has version
    // 1.
    document.workflowId = Save(document).id;
    std::vector<std::thread> people;
    for (int person = 0; person < 4; ++person)
        people.emplace_back([this, document, person]() mutable {
            // Each thread has its own copy of the document. The descriptions are 0 to 4, 10 to 14,
            // 20 to 24 and 30 to 34, so no save repeats another and each must add a version: 1 + 4
            // * 5 = 21.
            for (int change = 0; change < 5; ++change) {
                document.desc = std::to_string(person * 10 + change);
                Save(document);
            }
        });
    for (auto& person : people) person.join();
    const auto versions = workflows_->GetWorkflowVersionList(document.workflowId, 100, 0);
    // This one stops the test, because the loop below would read past the end of a shorter list.
    ASSERT_EQ(versions.total, 21);
    for (int at = 0; at < 21; ++at) {
        // The newest comes first: position 0 holds version 21 and position 20 holds version 1. A
        // gap or a number given twice would shift the rest.
        EXPECT_EQ(versions.list[at].version, 21 - at);
        EXPECT_EQ(versions.list[at].isCurrent, at == 0);
    }
    EXPECT_EQ(workflows_->GetWorkflow(document.workflowId)->md5, versions.list[0].md5);
}

TEST_P(WorkflowsTest, ListsWhatTheFilterAsksFor) {
    const auto save = [&](const char* name, const char* kind, const char* engine, bool enabled, const char* project) {
        auto document = Document(name, kind);
        document.engine = engine;
        document.enabled = enabled;
        document.desc = std::string("about ") + name;
        return Save(document, project).id;
    };
    const auto alpha = save("Alpha", "crontab", "standard", true, "p");
    const auto beta = save("Beta", "sync-api", "fast", false, "p");
    const auto gamma = save("100%", "start-trigger", "standard", false, "p");
    // The same name, trigger and engine as alpha but in another project, so a query that forgets
    // the project shows up by returning both.
    const auto foreign = save("Alpha", "crontab", "standard", true, "q");

    using Ids = std::vector<std::int64_t>;
    const auto ids = [&](WorkflowFilter filter) {
        filter.project = "p";
        const auto page = workflows_->GetWorkflowList(filter);
        // The total counts what matches and not what the page holds. The one call with a limit
        // gets a single item and still a total of 3.
        if (filter.limit == 0) EXPECT_EQ(page.total, static_cast<std::int64_t>(page.list.size()));
        else EXPECT_EQ(page.total, 3);
        return Each(page.list, &WorkflowItem::id);
    };
    const auto hour = std::chrono::hours(1);
    EXPECT_EQ(ids({}), (Ids{gamma, beta, alpha}));
    EXPECT_EQ(ids({.limit = 1, .offset = 1}), Ids{beta});
    // Only the description "about Beta" contains this text, so the keyword is looked for there
    // too, whatever the case of its letters.
    EXPECT_EQ(ids({.keyword = "T BETA"}), Ids{beta});
    EXPECT_EQ(ids({.keyword = "0%"}), Ids{gamma});
    EXPECT_EQ(ids({.enabled = true}), Ids{alpha});
    EXPECT_EQ(ids({.enabled = false}), (Ids{gamma, beta}));
    EXPECT_EQ(ids({.triggerApps = {"crontab", "sync-api"}}), (Ids{beta, alpha}));
    // A trigger has to match as a whole: "api" doesn't find "sync-api".
    EXPECT_EQ(ids({.triggerApps = {"api"}}), Ids{});
    EXPECT_EQ(ids({.engine = "fast"}), Ids{beta});
    EXPECT_EQ(ids({.created = {.from = base::TimeText(base::Now() + hour)}}), Ids{});
    // The first ten characters are a date without a time, which counts as the start of that day.
    // Going back an hour can reach yesterday, which only widens the range.
    EXPECT_EQ(ids({.created = {base::TimeText(base::Now() - hour).substr(0, 10), base::TimeText(base::Now() + hour)}}),
              (Ids{gamma, beta, alpha}));
    EXPECT_EQ(ids({.created = {.to = base::TimeText(base::Now() - hour)}}), Ids{});

    EXPECT_EQ(Each(workflows_->WorkflowList("p", {"crontab"}, "standard"), &WorkflowName::id), Ids{alpha});
    EXPECT_EQ(Each(workflows_->WorkflowList("p", {}, ""), &WorkflowName::id), (Ids{gamma, beta, alpha}));
    EXPECT_EQ(workflows_->GetLatestWorkflow("p", {})->id, gamma);
    EXPECT_EQ(workflows_->GetLatestWorkflow("p", {"crontab", "sync-api"})->id, beta);
    // An id given twice comes back once, and an unknown id or one of another project is left out
    // without an error.
    EXPECT_EQ(Each(workflows_->GetWorkflowsByIds("p", {alpha, foreign, alpha, 999}), &WorkflowInterface::id),
              Ids{alpha});
    // Names, unlike the workflows above, are found across projects.
    EXPECT_EQ(workflows_->GetWorkflowNameByIds({beta, foreign, 999}),
              (std::map<std::int64_t, std::string>{{beta, "Beta"}, {foreign, "Alpha"}}));
    // This list also spans projects, and here the oldest comes first.
    EXPECT_EQ(Each(workflows_->GetEnabled({"crontab"}), &Workflow::id), (Ids{alpha, foreign}));
    EXPECT_TRUE(workflows_->IsWorkflowEnable(alpha));
    EXPECT_FALSE(workflows_->IsWorkflowEnable(999));
    EXPECT_FALSE(workflows_->GetWorkflowByProject(foreign, "p"));
    EXPECT_FALSE(workflows_->GetWorkflowData(999));

    Execute("update workflow set execute_ip='10.0.0.1' where name='Beta'");
    workflows_->ResetAllWorkflow();
    EXPECT_EQ(workflows_->GetWorkflow(beta)->executeIp, "");
}

TEST_P(WorkflowsTest, ParsesADocumentOnce) {
    const Workflow workflow = Save(Document("one"));
    Definitions definitions(*workflows_, TestTypes());
    // After "md5#" comes the hash of a stored version. Other text is taken as the document itself,
    // so the "{" below fails as broken JSON.
    EXPECT_EQ(FailureOf([&] { definitions.Get("md5#gone"); }),
              "requestError.notExist: this version of the workflow no longer exists");
    EXPECT_THROW(definitions.Get("{"), base::Error);

    std::vector<std::thread> readers;
    std::atomic<int> read = 0;
    for (int reader = 0; reader < 4; ++reader)
        readers.emplace_back([&] {
            // Each comparison that holds adds 1, so four readers with 1,000 rounds come to 4,000.
            for (int i = 0; i < 1'000; ++i) read += definitions.Get("md5#" + workflow.md5)->Document().name == "one";
        });
    for (auto& reader : readers) reader.join();
    EXPECT_EQ(read, 4'000);

    const auto own = definitions.Get(workflow.apps);
    // With the history gone the hash can't be looked up any more, so the next line passes only if
    // the parsed document was kept.
    Execute("delete from workflow_history");
    EXPECT_EQ(definitions.Get("md5#" + workflow.md5)->At(0).app->instId, "a");
    // Pointers are compared, so the same text has to give the same object and not merely an equal
    // one.
    EXPECT_EQ(definitions.Get(workflow.apps), own);
}

TEST_P(WorkflowsTest, ForgetsTheDocumentsUnusedForLongest) {
    const std::string first = DocumentText(Document("first"));
    // What one entry costs: the parsed document and the text it is found by. "first", "secon" and
    // "doc10" to "doc29" all have five letters, so their entries cost the same.
    const std::size_t bytes = Definition(Document("first"), TestTypes()).Bytes() + first.size();
    // Room for three and a half entries: three fit and a fourth pushes one out.
    Definitions definitions(*workflows_, TestTypes(), 3 * bytes + bytes / 2);
    const auto kept = definitions.Get(first);
    const auto second = definitions.Get(DocumentText(Document("secon")));
    for (int i = 0; i < 20; ++i) {
        definitions.Get(DocumentText(Document("doc" + std::to_string(10 + i))));
        // Asking again on each round keeps "first" recently used. After "doc10" the three places
        // are taken, and "doc11" pushes out "secon", which has waited longest.
        EXPECT_EQ(definitions.Get(first), kept) << i;
    }
    // The test still holds the old object, so its address can't be used again and a different
    // pointer proves a new parse.
    EXPECT_NE(definitions.Get(DocumentText(Document("secon"))), second);
    // Being pushed out doesn't end the life of a definition that somebody holds.
    EXPECT_EQ(second->Document().name, "secon");
}

}  // namespace
}  // namespace workflows
