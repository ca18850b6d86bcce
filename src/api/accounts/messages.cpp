/*
 * Lists, opens, marks and deletes the notices of the signed-in person, and counts the unread ones
 * for the editor. Each call on messages_ passes caller.user, so a request names only notices,
 * never whose they are. For the list, TaskOf reads out of the stored text what a notice wants
 * done; notices with a sender also get the sender's project and, from AskingRuns, how the run
 * began. The text of a notice comes only with its detail.
 */
#include "api/accounts/messages.h"

#include <re2/re2.h>

#include <limits>

#include "accounts/messages/messages.h"
#include "accounts/projects/projects.h"
#include "api/accounts/asking_runs.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"

namespace api {

namespace {

struct MessageListRequest : Paging {
    std::int64_t status = 0;

    // -1 gives 2147483647, 20 gives PageLimit(20) and 500 gives PageLimit(0): a limit above 100 is
    // dropped, not cut down to 100.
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

    // No value stands for all messages and differs from an empty list; with isAll, the ids sent
    // are ignored.
    accounts::Messages::Ids Ids() const { return isAll ? std::nullopt : std::optional(ids); }
};
BOOST_DESCRIBE_STRUCT(ChosenMessages, (), (ids, isAll))

struct MessageDetail {
    std::string title;
    std::string content;
    std::string createAt = "0001-01-01 00:00:00";
};
BOOST_DESCRIBE_STRUCT(MessageDetail, (), (title, content, createAt))

// What a notice asks its reader to do. Pages word that themselves: the stored title is in the language of its day.
struct Task {
    std::string kind;  // "approval", "form"
    std::int64_t id = 0;
    std::string name;
    std::string page;  // of a form; a vote is given right at its notice

    static constexpr std::string_view kJsonOptional[] = {"page"};
    bool empty() const { return kind.empty(); }
};
BOOST_DESCRIBE_STRUCT(Task, (), (kind, id, name, page))

// The address in the notice tells the kind, and that of a form also its number. A vote has its number in the title:
// "Please approval [7]-Laptop".
Task TaskOf(const accounts::Message& message) {
    // "/#/form_inst?a=1&opId=42&b=2" gives the page "/form_inst?a=1&opId=42" and the id 42. The \b
    // keeps a parameter like "shopId" from matching.
    static const RE2 kForm(R"(/#(/form_inst\?\S*\bopId=(\d+)))");
    // Greedy, so it takes all between the first opening and the last closing mark, including marks
    // within the name.
    static const RE2 kFormName(R"((?s)[【„“"«](.*)[】“”"»])");
    static const RE2 kVote(R"((?s)^[^\[]* \[(\d+)\]-(.*)$)");
    Task task;
    if (RE2::PartialMatch(message.content, kForm, &task.page, &task.id)) {
        // The kind is set only once the whole match has succeeded, and empty() goes by the kind. A
        // number too large for int64 fails the match.
        task.kind = "form";
        // A title without such marks leaves the name empty, but the task is still a form.
        RE2::PartialMatch(message.title, kFormName, &task.name);
    } else if (message.content.find("/#/approval_list") != std::string::npos &&
               RE2::FullMatch(message.title, kVote, &task.id, &task.name)) {
        task.kind = "approval";
    }
    return task;
}

struct ListedMessage : accounts::Message {
    Task task;
    accounts::ProjectTitle asking;  // the sender's project
    std::string workflowName;       // and workflow
    AskingRun run;

    static constexpr std::string_view kJsonOptional[] = {"sender", "executionUid", "task",
                                                         "asking", "workflowName", "run"};
};
BOOST_DESCRIBE_STRUCT(ListedMessage, (accounts::Message), (task, asking, workflowName, run))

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
        std::vector<ListedMessage> list;
        for (accounts::Message& message : page.list) {
            // Has to read the title before it is moved into the entry below.
            Task task = TaskOf(message);
            const bool asks = !message.sender.empty();
            AskingRun run = asks ? runs_.Find(caller, message.project, message.executionUid) : AskingRun();
            // Content and executionUid are left unset: the list doesn't carry the text, and the
            // uid goes out only within run, where Find blanks it for people outside the project.
            list.push_back({{.id = message.id,
                             .title = std::move(message.title),
                             .msgType = std::move(message.msgType),
                             .status = message.status,
                             .createAt = message.createAt,
                             .sender = message.sender},
                            std::move(task),
                            asks ? projects_.GetTitle(message.project) : accounts::ProjectTitle(),
                            run.workflowName,
                            run});
        }
        return List(page.total, list);
    });

    // Opening a notice marks it as read.
    routes.Get("/message/detail/:id", {Right::SignedIn, {.getActs = true}},
               [this](const Caller& caller, const MessageId& request) {
                   std::int64_t id = 0;
                   ReadText(request.id, id);
                   const auto message = messages_.GetMessage(caller.user, id);
                   // A missing notice gets an empty detail with a date in the year 1, not an
                   // error.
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
