/*
 * Checks against each database which rows of a session count as active after summaries, cuts and
 * replacements, when a write is refused, and how pages are taken. The fixture prepares the agents'
 * tables once the accounts' setup is done. Messages() makes a new store object at each call, over
 * the same databases and uid generator, so what one call leaves for the next has to come from
 * there. Rows in the session "other" show that work on "s" leaves its neighbours alone.
 */
#include "agents/sessions/agent_messages.h"

#include "accounts/test_accounts.h"
#include "agents/schema.h"

namespace agents {
namespace {

using Texts = std::vector<std::string>;

class AgentMessagesTest : public accounts::AccountsTest {
protected:
    void SetUp() override {
        AccountsTest::SetUp();
        // A skip in the base only leaves the base's SetUp, so this one goes on and has to ask
        // before it uses databases_.
        if (!IsSkipped()) databases_->Main().Prepare(Tables());
    }
    AgentMessages Messages() { return {*databases_, uids_}; }
    std::int64_t Say(const std::string& text, const std::string& session = "s") {
        return Messages().Add({.sessionId = session, .role = "user", .content = text}).id;
    }
    static Texts Of(const std::vector<AgentMessage>& rows) { return accounts::Each(rows, &AgentMessage::content); }
    Texts Active() { return Of(Messages().GetActiveAgentMessages("s")); }

    base::UidGenerator uids_{1};
};
ON_EACH_DATABASE(AgentMessagesTest);

TEST_P(AgentMessagesTest, ASummaryStandsForWhatItSumsUpUntilItIsCutOff) {
    // The comma operator stores "one" first and keeps only the id of "two".
    const std::int64_t two = (Say("one"), Say("two"));
    Say("elsewhere", "other");
    // The summary covers rows up to the id of "two", though its own row comes later, behind
    // "elsewhere".
    Messages().AddSummaryMessage("s", "both", two);
    const std::int64_t three = Say("three");
    EXPECT_EQ(Active(), (Texts{"both", "three"}));
    Messages().AddSummaryMessage("s", "all", three);
    const std::int64_t four = Say("four");
    EXPECT_EQ(Active(), (Texts{"all", "four"}));

    // Without the later summary, the earlier one counts again, and what came after it.
    EXPECT_EQ(Messages().DeleteAgentMessagesFrom("s", four), 1);
    EXPECT_EQ(Active(), Texts{"all"});
    // Nothing was stored between "all" and "four", so four - 1 is the id of the later summary.
    EXPECT_EQ(Messages().DeleteAgentMessagesFrom("s", four - 1), 1);
    EXPECT_EQ(Active(), (Texts{"both", "three"}));
    // The three are "two", "both" and "three"; "elsewhere" has an id among theirs but belongs to
    // another session.
    EXPECT_EQ(Messages().DeleteAgentMessagesFrom("s", two), 3);
    EXPECT_EQ(Active(), Texts{"one"});
    EXPECT_EQ(Messages().ClearAgentMessages("s"), 1);
    EXPECT_EQ(Messages().GetAllAgentMessages("other").size(), 1u);
}

TEST_P(AgentMessagesTest, AChangedMessageTakesThePlaceOfAllFromThereOn) {
    const std::int64_t one = Say("one");
    const std::int64_t two = Say("two");
    Messages().AddSummaryMessage("s", "both", two);
    Say("three");
    Say("elsewhere", "other");
    // "both" and "three" go along with "two", so no summary hides "one" any more.
    const AgentMessage changed = Messages().Replace(two, {.sessionId = "s", .role = "user", .content = "2"});
    EXPECT_GT(changed.id, two);
    EXPECT_EQ(Active(), (Texts{"one", "2"}));
    Messages().Replace(one, {.sessionId = "s", .role = "user", .content = "1"});
    EXPECT_EQ(Active(), Texts{"1"});
    EXPECT_EQ(Messages().GetAllAgentMessages("other").size(), 1u);
}

TEST_P(AgentMessagesTest, NobodyReplacesWhatHeHasNotSeen) {
    const std::int64_t one = Say("one");
    const std::int64_t two = Say("two");
    // The last id is the newest row that the caller knows. An assistant's row behind it does no
    // harm, but a user's does: with one as the newest, "two" is unseen. Without that id this isn't
    // checked.
    Messages().CheckUserMessage("s", one, two);
    Messages().Add({.sessionId = "s", .role = "assistant", .content = "an answer"});
    Messages().CheckUserMessage("s", one, two);
    EXPECT_THROW(Messages().CheckUserMessage("s", one, one), base::Error);
    Messages().CheckUserMessage("s", one);
    EXPECT_THROW(Messages().CheckUserMessage("other", one), base::Error);
}

TEST_P(AgentMessagesTest, AnAnswerIsStoredOnceBehindItsOwnQuestionOrNotAtAll) {
    const std::int64_t question = Say("one");
    std::vector<AgentMessage> answer{{.sessionId = "s", .role = "assistant", .content = "to one"}};
    // The uids are given before the first AddAll, so the second one brings the same uids and gets
    // the stored row back.
    Messages().GiveUids(answer);
    const std::int64_t id = Messages().AddAll(answer, 0, question).front().id;
    EXPECT_EQ(Messages().AddAll(answer, 0, question).front().id, id);
    Say("two");
    EXPECT_THROW(Messages().AddAll({{.sessionId = "s", .role = "assistant"}}, id, question), base::Error);
    EXPECT_EQ(Active(), (Texts{"one", "to one", "two"}));
}

TEST_P(AgentMessagesTest, PagesCountFromTheNewest) {
    std::int64_t last = 0;
    for (int number = 1; number <= 5; ++number) last = Say(std::to_string(number));
    const auto newest = Messages().GetAgentMessagesPage("s", 0, 2);
    EXPECT_EQ(Of(newest.list), (Texts{"4", "5"}));
    EXPECT_TRUE(newest.hasMore);
    // last - 1 is the id of "4", and a page holds what lies before the given id: 1, 2 and 3.
    const auto rest = Messages().GetAgentMessagesPage("s", last - 1, 501);
    EXPECT_EQ(Of(rest.list), (Texts{"1", "2", "3"}));
    EXPECT_FALSE(rest.hasMore);
}

}  // namespace
}  // namespace agents
