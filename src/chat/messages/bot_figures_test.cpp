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
        if (GetParam() == Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        databases_->Main().Prepare(Tables());
    }
    void Write(const std::string& bot, const std::string& user, const std::string& day) {
        databases_->Main().Write([&](storage::Connection& connection) {
            MessageLog::AddTelegramMsg(connection, {.userId = user, .botId = bot, .day = day});
        });
    }

    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
};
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
    EXPECT_EQ(figures.GetChatbotDailyReceivedMsgCountList("p", "one", period),
              (Daily{{"2025-03-01", 3}, {"2025-03-03", 2}}));
    EXPECT_EQ(figures.GetChatbotDailyActiveUserCountList("p", "one", period),
              (Daily{{"2025-03-01", 2}, {"2025-03-03", 2}}));
    EXPECT_EQ(figures.GetChatbotDailyNewUserCountList("p", "one", period), (Daily{{"2025-03-01", 1}}));

    EXPECT_EQ(figures.GetTelegramTotalUserCount("p", "one"), 4);
    EXPECT_EQ(figures.GetTelegramActiveUserCount("p", "one", period), 3);
    // Eve had written to no bot before the period.
    EXPECT_EQ(figures.GetTelegramNewUserCount("p", "one", period), 2);

    // Rows of an older version.
    databases_->Main().Write([](storage::Connection& connection) { connection.Update<TelegramMsg>("is_first=0"); });
    MessageLog(*databases_).MarkFirstMessages();
    EXPECT_EQ(figures.GetTelegramTotalUserCount("p", "one"), 4);
}

}  // namespace
}  // namespace chat
