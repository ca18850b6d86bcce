#include "api/accounts/messages.h"

#include <limits>

#include "accounts/messages/messages.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"

namespace api {

namespace {

struct MessageListRequest : Paging {
    std::int64_t status = 0;

    std::int64_t Limit() const {
        if (limit < 0) return std::numeric_limits<int>::max();  // all of them
        return accounts::PageLimit(limit > 100 ? 0 : limit);
    }
};
BOOST_DESCRIBE_STRUCT(MessageListRequest, (Paging), (status))

struct MessageId {
    std::string id;
};
BOOST_DESCRIBE_STRUCT(MessageId, (), (id))

struct ChosenMessages {
    std::vector<std::int64_t> ids;
    bool isAll = false;

    accounts::Messages::Ids Ids() const { return isAll ? std::nullopt : std::optional(ids); }
};
BOOST_DESCRIBE_STRUCT(ChosenMessages, (), (ids, isAll))

struct MessageDetail {
    std::string title;
    std::string content;
    std::string createAt = "0001-01-01 00:00:00";
};
BOOST_DESCRIBE_STRUCT(MessageDetail, (), (title, content, createAt))

constexpr std::size_t kToTheSecond = std::string_view("2026-03-02 09:05:07").size();

}  // namespace

void MessageApi::Register(Routes& routes) {
    // The editor asks again and again, which must not keep a session alive.
    const RouteOptions polled{Right::SignedIn, {.session = SessionUse::Read}};
    routes.Get("/user/new_message", polled, [this](const Caller& caller) {
        return Ok(json::Object{{"unRead", messages_.GetUnReadMessageCount(caller.user)}});
    });

    routes.Post("/message/list", [this](const Caller& caller, const MessageListRequest& request) {
        auto page = messages_.GetMessageList(caller.user, request.status, request.Limit(), request.offset);
        for (accounts::Message& message : page.list)
            message = {.id = message.id,
                       .title = std::move(message.title),
                       .msgType = std::move(message.msgType),
                       .status = message.status,
                       .createAt = message.createAt};
        return List(page.total, page.list);
    });

    // Opening a notice marks it as read.
    routes.Get("/message/detail/:id", {Right::SignedIn, {.getActs = true}},
               [this](const Caller& caller, const MessageId& request) {
                   std::int64_t id = 0;
                   ReadText(request.id, id);
                   const auto message = messages_.GetMessage(caller.user, id);
                   if (!message) return Ok(MessageDetail());
                   return Ok(MessageDetail{message->title, message->content,
                                           base::TimeText(message->createAt).substr(0, kToTheSecond)});
               });

    routes.Post("/message/read", [this](const Caller& caller, const ChosenMessages& request) {
        messages_.SetMessagesRead(caller.user, request.Ids());
        return Ok();
    });

    routes.Post("/message/delete", [this](const Caller& caller, const ChosenMessages& request) {
        messages_.DeleteMessages(caller.user, request.Ids());
        return Ok();
    });
}

}  // namespace api
