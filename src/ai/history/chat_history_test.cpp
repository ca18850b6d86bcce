/*
 * Checks which rows ChatHistory hands back for a conversation and in what order. The tests write
 * rows in the order in which they would be said, then compare the texts of the lists they read.
 * History() makes a new ChatHistory for each call, so what one step leaves for the next lies in
 * the database alone. The last test inserts its mass of rows with SQL instead.
 */
#include "ai/history/chat_history.h"

#include "accounts/test_accounts.h"
#include "ai/schema.h"

namespace ai {
namespace {

using Texts = std::vector<std::string>;

class ChatHistoryTest : public accounts::AccountsTest {
protected:
    void SetUp() override {
        AccountsTest::SetUp();
        // A skip in the base SetUp returns only from that function, so this one has to ask before
        // it touches a database.
        if (!IsSkipped()) databases_->Main().Prepare(Tables());
    }
    ai::ChatHistory History() { return ai::ChatHistory(*databases_); }
    std::int64_t Say(const std::string& content, const std::string& session = "s1", const Conversation& who = kAnn,
                     bool ends = false) {
        LLMChatHistory row;
        std::tie(row.project, row.workflowId, row.appInstId, row.userId, row.botType) =
            std::tie(who.project, who.workflowId, who.appInstId, who.userId, who.botType);
        row.executionUid = "run-" + session;
        row.sessionId = session;
        row.content = content;
        row.isSessionFinish = ends;
        return History().AddLLMChatHistory(row);
    }
    static Texts Of(const std::vector<LLMChatHistory>& rows) { return accounts::Each(rows, &LLMChatHistory::content); }
    Texts Recent(std::int64_t limit, std::chrono::minutes age = std::chrono::minutes(5)) {
        return Of(History().GetLlmChatHistoryList(kAnn, limit, age));
    }

    static inline const Conversation kAnn{"p", 1, "node", "ann", "qwen"};
    static inline const Conversation kBob{"p", 1, "node", "bob", "qwen"};
};
ON_EACH_DATABASE(ChatHistoryTest);

TEST_P(ChatHistoryTest, ASessionBelongsToOnePersonAndEnds) {
    for (const char* text : {"one", "", "two", "three"}) Say(text);
    Say("of bob", "s2", kBob);
    Say("elsewhere", "s1", {"q", kAnn.workflowId, kAnn.appInstId, kAnn.userId, kAnn.botType});
    // The row without text is left out here, though the session still has it, as the last check of
    // this test shows.
    EXPECT_EQ(Recent(0), (Texts{"one", "two", "three"}));
    EXPECT_EQ(Recent(2), (Texts{"two", "three"}));
    // An age of -1 minute puts the limit a minute into the future, so even rows just written are
    // too old.
    EXPECT_EQ(Recent(0, std::chrono::minutes(-1)), Texts());

    History().SetEndSession(kAnn);
    EXPECT_EQ(Recent(0), Texts());
    Say("four", "s3");
    EXPECT_EQ(Of(History().GetActiveLLMChatHistory(kAnn)), Texts{"four"});
    EXPECT_EQ(Of(History().GetActiveLLMChatHistory(kBob)), Texts{"of bob"});

    // Counted from the newest, the page skips "four" and takes "of bob" and "three", then lists
    // them oldest first. The end of Ann's session takes no place in it.
    EXPECT_EQ(Of(History().ListAppChatHistory("p", 1, "node", 2, 1)), (Texts{"three", "of bob"}));
    EXPECT_EQ(Of(History().ListAppChatHistory("q", 1, "node", 0, 0)), Texts{"elsewhere"});
    EXPECT_EQ(Of(History().GetConversationHistory("p", {.executionUid = "run-s1"}, 0, 0)),
              (Texts{"one", "", "two", "three"}));
}

TEST_P(ChatHistoryTest, TheStepsOfARunWithoutAnAnswerAreNeverLeftOut) {
    const auto add = [&](const std::string& role, const std::string& content, const std::string& run,
                         const std::string& tool = "") {
        History().AddLLMChatHistory({.project = kAnn.project,
                                     .executionUid = run,
                                     .workflowId = kAnn.workflowId,
                                     .sessionId = "s1",
                                     .userId = kAnn.userId,
                                     .appInstId = kAnn.appInstId,
                                     .role = role,
                                     .content = content,
                                     .log = tool,
                                     .botType = kAnn.botType});
    };
    for (const char* text : {"hello", "hi"}) add(text[1] == 'i' ? "assistant" : "user", text, "1");
    add("user", "2 books", "2");
    for (const char* text : {"ordered", "looked", "looked again"}) add("user", text, "2", "shop");
    // "hi" uses up the limit of 1. The four rows of run 2, which has no assistant row, come on top
    // of it.
    EXPECT_EQ(Recent(1), (Texts{"hi", "2 books", "ordered", "looked", "looked again"}));
    add("user", "2 books", "3");
    EXPECT_EQ(Recent(1), (Texts{"hi", "2 books", "ordered", "looked", "looked again", "2 books"}));
    add("assistant", "They are on their way", "3");
    // The answer in run 3 also settles run 2, which never got one of its own: the limit now leaves
    // out its steps too.
    EXPECT_EQ(Recent(1), (Texts{"They are on their way"}));
}

TEST_P(ChatHistoryTest, WhatAnEndedSessionSaysLateStaysInIt) {
    Say("one", "s1");
    History().SetEndSession(kAnn);
    Say("late", "s1");
    EXPECT_EQ(Recent(0), Texts());
    EXPECT_TRUE(History().HasEnded(kAnn, "s1"));

    // Its own end doesn't end the next one.
    Say("two", "s2");
    Say("goodbye", "s1", kAnn, true);
    EXPECT_EQ(Recent(0), Texts{"two"});
    EXPECT_EQ(Of(History().GetActiveLLMChatHistory(kAnn)), Texts{"two"});
    EXPECT_FALSE(History().HasEnded(kAnn, "s2"));
    // The newest row now belongs to s1, yet it is s2, the session still going on, that must end.
    History().SetEndSession(kAnn);
    EXPECT_EQ(Recent(0), Texts());
}

TEST_P(ChatHistoryTest, OneOfTwoSummariesOfTheSameRowsIsKept) {
    Say("one");
    const std::int64_t last = Say("two");
    Say("three");
    EXPECT_TRUE(History().AddLLMChatSummary(kAnn, "s1", "sum", last));
    EXPECT_FALSE(History().AddLLMChatSummary(kAnn, "s1", "same", last));
    // "sum" replaces "one" and "two" but is written after "three", so it stands last in a list
    // that begins with the oldest row.
    EXPECT_EQ(Of(History().GetActiveLLMChatHistory(kAnn)), (Texts{"three", "sum"}));
}

// Callers of an API say as much within a year, and often never end a session.
TEST_P(ChatHistoryTest, ALongConversationIsReadAsFastAsAShortOne) {
    if (GetParam() == storage::TestDatabase::Kind::Mysql) GTEST_SKIP() << "it takes too long to fill";
    Say("first");
    // The table holds only "first" here, so joining it with the numbers 1 to 100000 adds 100000
    // rows to the same session. Another row before this step would double that.
    Write([](storage::Connection& connection) {
        connection.Execute(
            "insert into llm_chat_history (project, workflow_id, app_inst_id, user_id, bot_type, session_id, content, "
            "create_at) with recursive numbers(n) as (select 1 union all select n+1 from numbers where n<100000) "
            "select project, workflow_id, app_inst_id, user_id, bot_type, session_id, 'old', '2020-01-01 00:00:00.000' "
            "from llm_chat_history, numbers");
    });
    Say("last");
    const auto begin = std::chrono::steady_clock::now();
    // The mass was written between these two, but its date in 2020 is far beyond the five minutes
    // of Recent. Twenty reads in 500 ms leave 25 ms for each.
    for (int time = 0; time < 20; ++time) EXPECT_EQ(Recent(20), (Texts{"first", "last"}));
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(500));
}

}  // namespace
}  // namespace ai
