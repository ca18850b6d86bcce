#include "accounts/messages/messages.h"

#include <thread>

#include "accounts/test_accounts.h"

namespace accounts {
namespace {

using Titles = std::vector<std::string>;

class MessagesTest : public AccountsTest {
protected:
    accounts::Messages& Messages() { return accounts_->messages; }
    static Notice To(const std::string& user, const std::string& title, const std::string& project = "p") {
        return {.project = project, .user = user, .type = "Task", .title = title, .content = "/#/approval_list"};
    }
    void Add(const Notice& notice) {
        Write([&](storage::Connection& connection) { Messages::Add(connection, notice); });
    }
    Titles Of(const std::string& user, std::int64_t status = 0) {
        return Each(Messages().GetMessageList(user, status, 0, 0).list, &Message::title);
    }
    std::int64_t IdOf(const std::string& user, const std::string& title) {
        for (const Message& message : Messages().GetMessageList(user, 0, 0, 0).list)
            if (message.title == title) return message.id;
        return 0;
    }
};
ON_EACH_DATABASE(MessagesTest);

TEST_P(MessagesTest, ANoticeIsWrittenOnceADay) {
    for (int time = 0; time < 3; ++time) Messages().AddOrUpdateMessage(To("ann", "form"));
    Message message = Messages().GetMessageList("ann", 0, 0, 0).list.at(0);
    EXPECT_EQ(std::tie(message.count, message.status, message.msgType), std::tuple(1, Message::kUnread, "Task"));

    // As after a restart, which empties the cache.
    cache_->DeleteCacheValue("msg_md5_" + message.md5);
    Messages().AddOrUpdateMessage(To("ann", "form"));
    for (const char* project : {"p", "other"}) Messages().AddOrUpdateMessage(To("ann", "form", project));
    EXPECT_EQ(Rows<Message>(), 2);
    message = Messages().GetMessage("ann", message.id).value();
    EXPECT_EQ(message.count, 2);
}

TEST_P(MessagesTest, AFailedWriteDoesntSwallowTheNoticeForTheDay) {
    const Notice notice = To("ann", "form");
    // A write inside a write is refused.
    Write([&](storage::Connection&) { EXPECT_ANY_THROW(Messages().AddOrUpdateMessage(notice)); });
    Messages().AddOrUpdateMessage(notice);
    EXPECT_EQ(Of("ann"), Titles{"form"});
}

TEST_P(MessagesTest, CausesThatAddTheSameNoticeTogetherAllSucceed) {
    {
        std::vector<std::jthread> threads;
        for (int number = 0; number < 8; ++number)
            threads.emplace_back([&] {
                databases_->Main().Write(
                    [&](storage::Connection& connection) {
                        Messages::Add(connection, To("ann", "form"));
                        Messages::Add(connection, To("ann", "approval"));
                    },
                    storage::Isolation::ReadCommitted);
            });
    }
    const auto list = Messages().GetMessageList("ann", 0, 0, 0).list;
    EXPECT_EQ(Each(list, &Message::count), (std::vector<std::int64_t>{8, 8}));
}

TEST_P(MessagesTest, PeopleReadAndDeleteOnlyTheirOwn) {
    for (const char* title : {"one", "two", "three"}) Add(To("ann", title, title));
    Add(To("bob", "his"));
    EXPECT_EQ(Of("ann"), (Titles{"three", "two", "one"}));
    const std::int64_t his = IdOf("bob", "his");
    const std::int64_t two = IdOf("ann", "two");

    EXPECT_FALSE(Messages().GetMessage("ann", his));
    EXPECT_EQ(Messages().GetMessage("ann", two).value().status, Message::kRead);
    EXPECT_EQ(Of("ann", Message::kRead), Titles{"two"});
    Messages().SetMessagesRead("ann", std::vector{his, IdOf("ann", "one")});
    Messages().SetMessagesRead("ann", std::vector<std::int64_t>());
    EXPECT_EQ(Messages().GetUnReadMessageCount("ann"), 1);
    Messages().SetMessagesRead("ann", std::nullopt);
    EXPECT_EQ(Messages().GetUnReadMessageCount("ann"), 0);
    EXPECT_EQ(Messages().GetUnReadMessageCount("bob"), 1);

    Messages().DeleteMessages("ann", std::vector<std::int64_t>{0, his, two});
    EXPECT_EQ(Of("ann"), (Titles{"three", "one"}));
    Messages().DeleteMessages("ann", std::nullopt);
    EXPECT_EQ(Rows<Message>(), 1);
}

}  // namespace
}  // namespace accounts
