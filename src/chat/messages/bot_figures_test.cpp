/*
 * Checks the figures against a small log, on SQLite and, where there is one, on MySQL. Rows go in
 * through `MessageLog` and are counted through `BotFigures`, so both must agree on what a first
 * message is. The second test also deletes runs and looks at which user ids are left in the table.
 */
#include "chat/messages/bot_figures.h"

#include <gtest/gtest.h>

#include <memory>

#include "chat/messages/message_log.h"
#include "chat/schema.h"
#include "storage/test_database.h"

namespace chat {
namespace {

using Kind = storage::TestDatabase::Kind;
using Daily = BotFigures::Daily;

class BotFiguresTest : public testing::TestWithParam<Kind> {
protected:
    void SetUp() override {
        // A skip in `SetUp` also keeps the test's body from running, which would find the pointers
        // below empty.
        if (GetParam() == Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        databases_->Main().Prepare(Tables());
        log_.emplace(*databases_, "secret");
    }
    // Each starts a run, whose uid is the day.
    void Write(const std::string& bot, const std::string& user, const std::string& day) {
        // The rows go to the main database, where the figures find them for the project "p".
        databases_->Main().Write([&](storage::Connection& connection) {
            log_->AddTelegramMsg(connection, {.executionUid = day, .userId = user, .botId = bot, .day = day});
        });
    }

    // Destroyed in reverse order: the log goes before the databases that it was given, and these
    // before their home.
    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
    std::optional<MessageLog> log_;
};
// The parameter's name ends the test's name, as in "/Sqlite".
INSTANTIATE_TEST_SUITE_P(, BotFiguresTest, testing::Values(Kind::Sqlite, Kind::Mysql),
                         [](const auto& info) { return info.param == Kind::Sqlite ? "Sqlite" : "Mysql"; });

TEST_P(BotFiguresTest, PeopleCountOncePerDayAndAreNewOnce) {
    Write("one", "ada", "2025-02-27");
    Write("one", "ada", "2025-03-01");
    Write("one", "bob", "2025-03-01");
    Write("one", "bob", "2025-03-01");
    Write("one", "bob", "2025-03-03");
    Write("one", "eve", "2025-03-03");
    Write("other", "eve", "2025-03-02");
    Write("one", "late", "2025-03-04");

    BotFigures figures(*databases_);
    const BotFigures::Period period{"2025-03-01", "2025-03-03"};
    // March 1 has one message of Ada and two of Bob, March 3 one each of Bob and Eve. February 27
    // and March 4 lie outside.
    EXPECT_EQ(figures.GetChatbotDailyReceivedMsgCountList("p", "one", period),
              (Daily{{"2025-03-01", 3}, {"2025-03-03", 2}}));
    EXPECT_EQ(figures.GetChatbotDailyActiveUserCountList("p", "one", period),
              (Daily{{"2025-03-01", 2}, {"2025-03-03", 2}}));
    // Only Bob is new: Ada's first message came before the period, and Eve had written to the
    // other bot on March 2.
    EXPECT_EQ(figures.GetChatbotDailyNewUserCountList("p", "one", period), (Daily{{"2025-03-01", 1}}));

    EXPECT_EQ(figures.GetTelegramTotalUserCount("p", "one"), 4);
    EXPECT_EQ(figures.GetTelegramActiveUserCount("p", "one", period), 3);
    // Eve had written to no bot before the period.
    EXPECT_EQ(figures.GetTelegramNewUserCount("p", "one", period), 2);

    // Rows of an older version.
    databases_->Main().Write([](storage::Connection& connection) { connection.Update<TelegramMsg>("is_first=0"); });
    // With all flags at 0 the total would be 0. It is 4 again only if each of the four people gets
    // exactly one flag for this bot.
    log_->MarkFirstMessages();
    EXPECT_EQ(figures.GetTelegramTotalUserCount("p", "one"), 4);
}

TEST_P(BotFiguresTest, PeopleAreCountedAsBeforeOnceTheirRunsAreDeleted) {
    Write("one", "ada", "2025-03-01");
    Write("one", "ada", "2025-03-02");
    Write("one", "bob", "2025-03-01");
    Write("one", "bob", "2025-03-03");
    // How many different user ids there are, and the shortest. An id that replaces a name is
    // expected to be longer, so a name that is left comes first.
    const auto people = [&] {
        const auto all = databases_->Main().Read([](storage::Connection& connection) {
            return connection.List<std::string>("select distinct user_id from telegram_msg order by length(user_id)");
        });
        return std::pair(all.size(), all.front());
    };
    databases_->Main().Write([&](storage::Connection& connection) {
        const storage::Bound uids[] = {std::string_view("2025-03-01"), std::string_view("2025-03-02")};
        // Both runs of Ada go, but only one of Bob's two, since a run's uid is its day.
        log_->Forget(connection, uids);
    });
    EXPECT_EQ(people(), std::pair(std::size_t(2), std::string("bob"))) << "he still has a run";
    databases_->Main().Write([&](storage::Connection& connection) {  // by an earlier version
        connection.Update<TelegramMsg>("execution_uid='' where user_id=?", "bob");
    });
    log_->ForgetLeftPeople({});
    EXPECT_NE(people().second, "bob");

    Write("other", "ada", "2025-03-04");
    Write("one", "ada", "2025-03-04");
    // Two ids, not three: Ada's old rows must bear her name again once she writes, or she would
    // count as two people.
    EXPECT_EQ(people(), std::pair(std::size_t(2), std::string("ada")));
    BotFigures figures(*databases_);
    const BotFigures::Period period{"2025-03-01", "2025-03-04"};
    EXPECT_EQ(figures.GetTelegramActiveUserCount("p", "one", period), 2);
    EXPECT_EQ(figures.GetTelegramTotalUserCount("p", "one"), 2);
    EXPECT_EQ(figures.GetChatbotDailyNewUserCountList("p", "one", period), (Daily{{"2025-03-01", 2}}));
    // Ada's first message to this bot is no sign of a new person, as her older rows for "one" are
    // found under the same id.
    EXPECT_EQ(figures.GetChatbotDailyNewUserCountList("p", "other", period), Daily());
}

}  // namespace
}  // namespace chat
