/*
 * Publishes workflows through a WorkflowSaver bound to PublishedApis and checks both the rows in
 * the api table and what TriggerTokens finds under an address. TriggerTokens keeps its entries for
 * a while, so many of the tests look an address up right after a save, when an outdated entry
 * would show. They cover moved, freed and taken addresses, the secrets that are kept, lookups
 * during saves, and the filters of the list.
 */
#include "workflows/bindings/published_apis.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "accounts/test_accounts.h"
#include "workflows/bindings/trigger_tokens.h"
#include "workflows/document/test_types.h"
#include "workflows/schema.h"
#include "workflows/workflow_saver.h"

namespace workflows {
namespace {

using accounts::Each;
using accounts::FailureOf;

class PublishedApisTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        databases_->Main().Prepare(Tables());
        workflows_ = std::make_unique<Workflows>(*databases_);
        apis_ = std::make_unique<PublishedApis>(*databases_, texts_);
        // It shares the broadcast of the state that the saver is given, so that saves can reach
        // the entries it holds.
        tokens_ = std::make_unique<TriggerTokens>(*databases_, *state_.broadcast);
        saver_ = std::make_unique<WorkflowSaver>(*databases_, state_, *workflows_, TestTypes());
        saver_->Bind(*apis_);
    }

    // The settings are pasted in behind the function as raw JSON, so they must begin with a comma.
    // The lower-case method and the blanks around "m" are there to be normalised: the address
    // becomes "POST /v1/api/p/m/f". Doubled braces are fmt's way to write single ones.
    static WorkflowData Document(const std::string& function, const std::string& settings = "") {
        return ReadDocument(fmt::format(R"({{"name":"Orders","engine":"fast","enabled":true,"apps":[
            {{"instId":"a","template":"sync-api","positions":[0,0],
              "parameters":{{"method":"post","module":" m ","function":"{}"{}}}}}]}})",
                                        function, settings));
    }
    Workflow Create(const WorkflowData& document) { return saver_->CreateWorkflow("en", "p", "ann", document); }
    Workflow Modify(const Workflow& workflow, WorkflowData document) {
        document.workflowId = workflow.id;
        return saver_->ModifyWorkflow("en", "p", "bob", document);
    }
    std::vector<API> List(const ApiFilter& filter = {.project = "p"}) { return apis_->GetAPIListV2(filter).list; }

    const config::Catalogues texts_;
    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
    state::Bundle state_;
    std::unique_ptr<Workflows> workflows_;
    std::unique_ptr<PublishedApis> apis_;
    std::unique_ptr<TriggerTokens> tokens_;
    std::unique_ptr<WorkflowSaver> saver_;
};
ON_EACH_DATABASE(PublishedApisTest);

TEST_P(PublishedApisTest, ARowThatIsChangedDirectlyCountsAfterTheEntrysLife) {
    const std::string token = Create(Document("f")).triggerToken;
    // Entries live 20 milliseconds here, against the default life in tokens_. The two lookups
    // below fill both before the row changes.
    TriggerTokens brief(*databases_, *state_.broadcast, std::chrono::milliseconds(20));
    EXPECT_TRUE(brief.GetWebHookByToken(token)->workflow.enabled);
    EXPECT_TRUE(tokens_->GetWebHookByToken(token)->workflow.enabled);
    // This goes past the saver, so nobody is told of the change. After 25 milliseconds the brief
    // entry has run out and is read anew, while the other still says enabled.
    databases_->Main().Write(
        [](storage::Connection& connection) { connection.Update<Workflow>("enabled=? where id>0", false); });
    std::this_thread::sleep_for(std::chrono::milliseconds(25));
    EXPECT_FALSE(brief.GetWebHookByToken(token)->workflow.enabled);
    EXPECT_TRUE(tokens_->GetWebHookByToken(token)->workflow.enabled);
}

TEST_P(PublishedApisTest, TheAddressFollowsEveryChange) {
    const Workflow workflow = Create(Document("f"));
    EXPECT_EQ(workflow.triggerToken, "POST /v1/api/p/m/f");
    const auto first = tokens_->GetWebHookByToken(workflow.triggerToken);
    ASSERT_TRUE(first && first->api);
    EXPECT_EQ(first->workflow.md5, workflow.md5);
    // The setting stays as written, though the address says "POST".
    EXPECT_EQ(first->api->method, "post");
    EXPECT_EQ(first->api->module, "m");
    EXPECT_TRUE(first->api->enabled);

    saver_->EnabledWorkflow("p", "ann", workflow.id);
    // A workflow that is switched off is still found under its address, only marked as not
    // enabled.
    EXPECT_FALSE(tokens_->GetWebHookByToken(workflow.triggerToken)->workflow.enabled);
    EXPECT_FALSE(List().at(0).enabled);

    Modify(workflow, Document("g"));
    // The move to "g" must free the old address at once, although it was looked up before and may
    // still be held.
    EXPECT_FALSE(tokens_->GetWebHookByToken("POST /v1/api/p/m/f"));
    EXPECT_TRUE(tokens_->GetWebHookByToken("POST /v1/api/p/m/g"));

    // A workflow without an address leaves the old one to others.
    WorkflowData by_hand = Document("g");
    by_hand.apps[0].template_ = "start-trigger";
    Modify(workflow, by_hand);
    EXPECT_FALSE(tokens_->GetWebHookByToken("POST /v1/api/p/m/g"));
    // The workflow now has an empty trigger token, and an empty search must not find it.
    EXPECT_FALSE(tokens_->GetWebHookByToken(""));
    EXPECT_TRUE(List().empty());

    const Workflow next = Create(Document("g"));
    EXPECT_TRUE(tokens_->GetWebHookByToken("POST /v1/api/p/m/g"));
    saver_->DeleteWorkflow("p", "ann", {next.id});
    EXPECT_FALSE(tokens_->GetWebHookByToken("POST /v1/api/p/m/g"));
    EXPECT_TRUE(List().empty());
}

TEST_P(PublishedApisTest, ATakenAddressLeavesEverythingAsItWas) {
    const std::string refusal = "internalError: POST /v1/api/p/m/f is existed, use another";
    const Workflow first = Create(Document("f"));
    const Workflow second = Create(Document("g"));
    // Both ways to a taken address are refused: a new workflow, and an existing one that moves
    // there. The third save keeps the workflow's own address and passes, for which FailureOf gives
    // an empty text.
    EXPECT_EQ(FailureOf([&] { Create(Document("f")); }), refusal);
    EXPECT_EQ(FailureOf([&] { Modify(second, Document("f")); }), refusal);
    EXPECT_EQ(FailureOf([&] { Modify(first, Document("f", R"(,"header_user":"x")")); }), "");
    // Two workflows show that the refused creation left none behind. The lines below show that the
    // refused move kept the second one's address and its row.
    EXPECT_EQ(workflows_->WorkflowList("p", {}, "").size(), 2U);
    EXPECT_EQ(workflows_->GetWorkflow(second.id)->triggerToken, "POST /v1/api/p/m/g");
    EXPECT_EQ(tokens_->GetWebHookByToken("POST /v1/api/p/m/g")->api->function, "g");
}

TEST_P(PublishedApisTest, KeepsOnlyTheSecretsThatItAsksFor) {
    struct Case {
        std::string settings;
        std::string refusal;
        // Token, user and password, joined by slashes.
        std::string kept;
    };
    // All three secrets are given in each of the first three cases, so what is missing afterwards
    // was dropped because of the kind. The blanks around "t" go, and the number 7 becomes text.
    const std::string secrets = R"(,"header_token":" t ","header_user":"u","header_password":7)";
    // In the fourth case a token of one blank is empty once trimmed, so it counts as missing.
    const Case cases[] = {
        {R"(,"login_verification":"None")" + secrets, "", "//"},
        {R"(,"login_verification":"Token")" + secrets, "", "t//"},
        {R"(,"login_verification":"Password")" + secrets, "", "/u/7"},
        {R"(,"login_verification":"Token","header_token":" ")", "internalError: Token is required", ""},
        {R"(,"login_verification":"Password","header_user":"u")", "internalError: User/Password is required", ""},
    };
    for (const Case& one : cases) {
        EXPECT_EQ(FailureOf([&] { Create(Document("f", one.settings)); }), one.refusal) << one.settings;
        const auto target = tokens_->GetWebHookByToken("POST /v1/api/p/m/f");
        // A refused workflow must not be found under the address either.
        ASSERT_EQ(target != nullptr, one.refusal.empty()) << one.settings;
        if (!target) continue;
        const API& api = *target->api;
        EXPECT_EQ(api.headerToken + "/" + api.headerUser + "/" + api.headerPassword, one.kept);
        // All cases use the same address, so it has to be free again for the next one.
        saver_->DeleteWorkflow("p", "ann", {target->workflow.id});
    }
}

// Calls read the tables while a save changes them.
TEST_P(PublishedApisTest, NobodyFindsTheOldWorkflowAfterASave) {
    const Workflow workflow = Create(Document("f"));
    std::atomic<bool> over = false;
    // This thread keeps looking the address up, so that a lookup can fall into the middle of a
    // save and bring back the old row. An entry made from it must not outlive the save.
    std::jthread caller([&] {
        while (!over) tokens_->GetWebHookByToken(workflow.triggerToken);
    });
    for (int round = 0; round < 100; ++round) {
        // The changing "round" makes each document differ from the last, so that an outdated
        // workflow can be told by its md5.
        const Workflow saved = Modify(workflow, Document("f", fmt::format(R"(,"round":{})", round)));
        EXPECT_EQ(tokens_->GetWebHookByToken(workflow.triggerToken)->workflow.md5, saved.md5);
    }
    // The jthread joins when it is destroyed, which would wait forever if the flag weren't set.
    over = true;
}

TEST_P(PublishedApisTest, ListsThemByWhatPeopleLookFor) {
    Create(Document("list"));
    const Workflow off = Create(Document("listen"));
    saver_->EnabledWorkflow("p", "ann", off.id);
    Create(Document("other"));
    saver_->CreateWorkflow("en", "q", "ann", Document("list"));

    // The project is set here for every filter, so the "list" of project "q" must not appear in
    // any result.
    const auto functions = [&](ApiFilter filter) {
        filter.project = "p";
        return Each(List(filter), &API::function);
    };
    using Names = std::vector<std::string>;
    EXPECT_EQ(functions({}), (Names{"other", "listen", "list"}));
    // Capitals don't matter, and part of the name is enough: "LIST" finds "listen" too.
    EXPECT_EQ(functions({.function = "LIST"}), (Names{"listen", "list"}));
    EXPECT_EQ(functions({.name = "rder", .enabled = false}), (Names{"listen"}));
    EXPECT_EQ(functions({.module = "n"}), Names());
    // Of "other", "listen" and "list", an offset of 1 skips the newest and the limit keeps one.
    EXPECT_EQ(functions({.limit = 1, .offset = 1}), (Names{"listen"}));
    EXPECT_EQ(apis_->GetAPIListV2({.project = "p", .limit = 1}).total, 3);
    EXPECT_EQ(apis_->GetAPIModuleList("p"), Names{"m"});
    EXPECT_EQ(apis_->GetAPIModuleList("nobody"), Names());
}

}  // namespace
}  // namespace workflows
