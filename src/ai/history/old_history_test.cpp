/*
 * Checks which rows of the chat history outlive the runs they belong to. Three tests store a
 * workflow of one node with Save, add rows of a chosen age with Say, and compare what LeftOf still
 * finds once both steps of forgetting are through. The last one counts rows after ForgetRest
 * alone, under different log settings. Say writes the same project, node and run into each row, so
 * a test that needs another run or a deleted owner changes the tables itself.
 */
#include "ai/history/old_history.h"

#include "accounts/test_accounts.h"
#include "ai/history/chat_history.h"
#include "ai/schema.h"
#include "base/uid.h"
#include "runs/schema.h"
#include "workflows/definitions.h"
#include "workflows/document/test_types.h"
#include "workflows/schema.h"
#include "workflows/workflows.h"

namespace ai {
namespace {

using namespace std::chrono_literals;

class OldHistoryTest : public accounts::AccountsTest {
protected:
    void SetUp() override {
        AccountsTest::SetUp();
        // A skip in the base's SetUp leaves only that function, so without this line the
        // preparation would go on for a skipped test.
        if (IsSkipped()) return;
        for (const auto& tables : {workflows::Tables(), runs::Tables(), Tables()}) databases_->Main().Prepare(tables);
        // Has to come before definitions_, which is built from *stored_.
        stored_.emplace(*databases_);
        definitions_.emplace(*stored_, workflows::TestTypes());
        Write([](storage::Connection& connection) {
            accounts::Project project{.uuid = "p"};
            connection.Insert(project);
        });
    }
    std::int64_t Save(json::Object settings) {
        workflows::WorkflowData document{.name = "w", .engine = "standard"};
        // Say writes the same "node" as appInstId: this ties the rows to these settings.
        document.apps = {
            {.instId = "node", .name = "node", .template_ = "do-nothing", .parameters = std::move(settings)}};
        return stored_->Store(workflows::MakeWorkflow("p", "u", document, workflows::TestTypes()), "", "u").id;
    }
    void Say(std::int64_t workflow, const std::string& content, std::chrono::minutes ago, LLMChatHistory row = {}) {
        row.project = "p";
        row.executionUid = "1";
        row.workflowId = workflow;
        row.appInstId = "node";
        row.userId = "ann";
        row.content = content;
        // Appended, so that a caller's prefix makes a session of its own: for workflow 7, "earlier
        // s7" beside "s7".
        row.sessionId += "s" + std::to_string(workflow);
        const std::int64_t id = ChatHistory(*databases_).AddLLMChatHistory(row);
        Write([&](storage::Connection& connection) {
            // Set after the insert, so that the age doesn't depend on the time the insert wrote.
            connection.Execute("update llm_chat_history set create_at=? where id=?", base::Now() - ago, id);
        });
    }
    // Once its runs are deleted.
    std::string LeftOf(std::int64_t workflow) {
        OldHistory old(*databases_, *stored_, *definitions_);
        Write([&](storage::Connection& connection) {
            const std::string uid = "1";
            const storage::Bound uids[] = {std::string_view(uid)};
            old.ForgetRuns(connection, uids);
        });
        old.ForgetRest({});
        std::string left;
        for (const auto& row : ChatHistory(*databases_).ListAppChatHistory("p", workflow, "node", 0, 0))
            left += (left.empty() ? "" : ", ") + row.content;
        return left;
    }

    std::optional<workflows::Workflows> stored_;
    std::optional<workflows::Definitions> definitions_;
};
ON_EACH_DATABASE(OldHistoryTest);

TEST_P(OldHistoryTest, ARunsWordsStayAsLongAsItsNodeRemembersThem) {
    const json::Object keeps{{"enable_conversion_history", true}};
    json::Object for_long = keeps;
    for_long["chat_history_time"] = 200;
    json::Object sums_up = keeps;
    sums_up["enable_memory_compression"] = true;
    // The rows are 120, 50 and 40 minutes old. With the history merely enabled, the first is too
    // old; a chat_history_time of 200 keeps it; with compression it stays as well, but the
    // summarized row goes.
    const struct {
        json::Object settings;
        const char* left;
        const char* with_question;
    } cases[] = {
        {{}, "", "old, summed, new, question"},
        {keeps, "summed, new", "old, summed, new, question"},
        {for_long, "old, summed, new", "old, summed, new, question"},
        {sums_up, "old, new", "old, new, question"},
    };
    for (const auto& [settings, left, with_question] : cases)
        for (const bool asks : {false, true}) {
            // A new workflow in each round brings a new session, so the rows of one round can't
            // count in the next.
            const std::int64_t workflow = Save(settings);
            const bool ends = settings.empty();  // each row, where the node remembers nothing else
            // Both are younger than 200 minutes, yet no case expects them: their session is
            // finished, and a question asked later belongs to the other one.
            Say(workflow, "over", 190min, {.sessionId = "earlier "});
            Say(workflow, "end", 180min, {.sessionId = "earlier ", .isSessionFinish = true});
            Say(workflow, "old", 120min, {.isSessionFinish = ends});
            Say(workflow, "summed", 50min, {.isSessionFinish = ends, .summarized = 1});
            Say(workflow, "new", 40min, {.isSessionFinish = ends});
            // As the last row, it keeps its whole session, even where each row before it is marked
            // as finished.
            if (asks) Say(workflow, "question", 30min, {.msgType = kQuestion});
            EXPECT_EQ(LeftOf(workflow), asks ? with_question : left) << json::Text(settings);
            Write([&](storage::Connection& connection) {
                connection.Delete<workflows::Workflow>("where id=?", workflow);
            });
            EXPECT_EQ(LeftOf(workflow), "") << "without its workflow";
        }
}

// Else its words would be remembered again.
TEST_P(OldHistoryTest, TheEndOfASessionStaysAsLongAsItsWords) {
    const std::int64_t workflow = Save({{"enable_conversion_history", true}});
    Say(workflow, "of an open run", 3min);
    // The update has no condition, so it must run before "end" is added: only the first row moves
    // to a run that LeftOf doesn't delete.
    Write([](storage::Connection& connection) {
        connection.Execute("update llm_chat_history set execution_uid=?", base::UidGenerator(1).GenerateUid());
    });
    Say(workflow, "end", 2min, {.isSessionFinish = true});
    EXPECT_EQ(LeftOf(workflow), "of an open run, end");
}

TEST_P(OldHistoryTest, NothingIsRememberedInADeletedProject) {
    const std::int64_t workflow = Save({{"enable_conversion_history", true}, {"enable_memory_compression", true}});
    Say(workflow, "old", 48h);
    // Two days alone don't remove the row, so it's the deleted project that does so below.
    EXPECT_EQ(LeftOf(workflow), "old");
    Write([](storage::Connection& connection) { connection.Delete<accounts::Project>("where uuid=?", "p"); });
    EXPECT_EQ(LeftOf(workflow), "");
}

TEST_P(OldHistoryTest, WordsOfRunsWithoutARowGoWhenTheProjectCleansUp) {
    OldHistory old(*databases_, *stored_, *definitions_);
    const std::int64_t workflow = Save({});
    Say(workflow, "old", 48h);
    const auto count = [&](const runs::LogConfig& kept) {
        runs::Retention(*databases_).AddOrUpdateLogConfig("p", kept);
        old.ForgetRest({});
        return Rows<LLMChatHistory>();
    };
    // One row of 48 hours serves all three checks, so the one that removes it comes last. One day
    // has passed but is switched off, 100000 days haven't passed, and one day counts once it is
    // enabled.
    EXPECT_EQ(count({.days = "1", .enabled = false}), 1);
    EXPECT_EQ(count({.days = "100000", .enabled = true}), 1);
    EXPECT_EQ(count({.days = "1", .enabled = true}), 0);
}

}  // namespace
}  // namespace ai
