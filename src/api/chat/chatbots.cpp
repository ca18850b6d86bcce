/*
 * Serves the lists of a project's bot commands, the changes to them and the figures on how their
 * bots are used. Lists are built per platform, while switching and deleting go through the
 * workflow that a command belongs to. The figures first resolve a command, then the requested
 * days, and then query by the command's bot id. If no command is found, they answer with zeros and
 * empty lists rather than an error.
 */
#include "api/chat/chatbots.h"

#include <optional>
#include <string>
#include <vector>

#include "api/frame/days.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"
#include "chat/bots/bot_problems.h"
#include "chat/bots/bots.h"
#include "chat/commands/command_lists.h"
#include "chat/messages/bot_figures.h"
#include "chat/wecom_kefu/kefu_accounts.h"
#include "runs/history/date_range.h"
#include "workflows/workflow_saver.h"

namespace api {
namespace {

using base::codes::kInternal;
using base::codes::kInvalidParams;
using chat::BotFigures;

// One row of a platform's command list. It is filled from a chat::ChatBot, except for `problem`,
// which is looked up while the list is built.
struct ListedCommand {
    std::int64_t id = 0;
    std::int64_t workflowId = 0;
    std::string name;
    std::string targets;
    std::string keyword;
    std::string keywordMatch;
    std::string msgType;
    bool enabled = false;
    std::string bot;
    std::string problem;  // why the bot hears nothing
    base::Time createAt;
    base::Time updateAt;

    static constexpr json::KeyName kJsonNames[] = {{"updateAt", "UpdateAt"}};
    static constexpr std::string_view kJsonOptional[] = {"problem"};
};
// Boost.Describe knows only the members named here, so a new member must be added to this list as
// well before code that walks the description can see it.
BOOST_DESCRIBE_STRUCT(ListedCommand, (),
                      (id, workflowId, name, targets, keyword, keywordMatch, msgType, enabled, bot, problem, createAt,
                       updateAt))

struct CommandChoice {
    // The value is a command's id, which the figures routes take as chatbotId.
    std::int64_t value = 0;
    std::string label;
};
BOOST_DESCRIBE_STRUCT(CommandChoice, (), (value, label))

struct CommandSwitch {
    std::int64_t workflowId = 0;
    bool enabled = false;
};
BOOST_DESCRIBE_STRUCT(CommandSwitch, (), (workflowId, enabled))

struct CommandDeletion {
    // Names two things that are deleted independently: the workflow by workflowId, and the
    // customer service account by botId, which counts only when bot is "weixin-kefu".
    std::int64_t workflowId = 0;
    std::string botId;
    std::string bot;
};
BOOST_DESCRIBE_STRUCT(CommandDeletion, (), (workflowId, botId, bot))

// Without a command, that of the newest one.
struct FiguresRequest : DaysRequest {
    std::int64_t chatbotId = 0;
};
BOOST_DESCRIBE_STRUCT(FiguresRequest, (DaysRequest), (chatbotId))

struct DailyFigures {
    // The two lists run in parallel: counts[i] belongs to dates[i]. Both stay empty when there is
    // no command or no valid period.
    std::vector<std::string> dates;
    std::vector<std::int64_t> counts;
    std::int64_t chatbotId = 0;
    std::string name;
};
BOOST_DESCRIBE_STRUCT(DailyFigures, (), (dates, counts, chatbotId, name))

struct DailyMessages : DailyFigures {
    // The sum of counts. It is computed for all the daily figures but returned only for received
    // messages.
    std::int64_t totalReceived = 0;
};
BOOST_DESCRIBE_STRUCT(DailyMessages, (DailyFigures), (totalReceived))

struct UserOverview {
    // The total covers all time, while the other three depend on the requested period and stay 0
    // without one.
    std::int64_t totalUser = 0;
    std::int64_t activeUser = 0;
    std::int64_t newUser = 0;
    std::int64_t avgDailyActiveUser = 0;
};
BOOST_DESCRIBE_STRUCT(UserOverview, (), (totalUser, activeUser, newUser, avgDailyActiveUser))

bool IsDate(const std::string& text) { return !text.empty() && !runs::GetDateRange(text, text).empty(); }

// An empty list from DatesOf can have several causes, and this tells them apart. If both ends are
// dates and in order, only the length is left as the reason, and the request is refused. Otherwise
// the empty list is passed on: a start of "2024-05-02" with an end of "2024-05-01" fails the order
// test and yields no days. The order is compared as text, which needs dates written year first
// with padded numbers.
std::vector<std::string> DatesFor(const Caller& caller, const FiguresRequest& request) {
    std::vector<std::string> dates = DatesOf(request);
    const bool is_too_long =
        dates.empty() && IsDate(request.startAt) && IsDate(request.endAt) && request.startAt <= request.endAt;
    if (is_too_long) throw caller.Refusal(kInvalidParams, "invalid_request_param", "more than ten years");
    return dates;
}

}  // namespace

void ChatbotApi::Register(Routes& routes) {
    for (const auto& platform : bots_.Platforms()) {
        if (!platform->HasCommands()) continue;
        // The handler runs long after this loop has ended, so it captures its own copy of the key.
        const std::string bot(platform->key);
        routes.Post("/chatbot/" + bot, Right::Read, [this, bot](const Caller& caller, const ListRequest& request) {
            const auto page = commands_.GetChatbotList({.project = caller.project,
                                                        .bot = bot,
                                                        .keyword = request.keyword,
                                                        .limit = request.Limit(),
                                                        .offset = request.Offset()});
            std::vector<ListedCommand> list;
            // The problem is looked up by platform and bot id for each row, so it reflects the
            // time of this request and not that of the last save.
            for (const chat::ChatBot& command : page.list)
                list.push_back({.id = command.id,
                                .workflowId = command.workflowId,
                                .name = command.name,
                                .targets = command.targets,
                                .keyword = command.keyword,
                                .keywordMatch = command.keywordMatch,
                                .msgType = command.msgType,
                                .enabled = command.enabled,
                                .bot = command.bot,
                                .problem = problems_.Find(command.bot, command.botId),
                                .createAt = command.createAt,
                                .updateAt = command.updateAt});
            return List(page.total, list);
        });
    }

    // Unlike the lists above, this one is not limited to a platform, and it has no paging.
    routes.Get("/chatbot/list", Right::Read, [this](const Caller& caller) {
        std::vector<CommandChoice> list;
        for (const chat::ChatBot& command : commands_.ChatbotList(caller.project))
            list.push_back({.value = command.id, .label = command.name});
        return Ok(json::Object{{"list", json::ToValue(list)}});
    });

    // Nothing gives a command a tag.
    routes.Post("/chatbot/tags", Right::Read, [] { return Ok(std::vector<std::string>()); });

    RegisterChanges(routes);
    RegisterFigures(routes);
}

void ChatbotApi::RegisterChanges(Routes& routes) {
    routes.Post("/chatbot/enabled", Right::Write, [this](const Caller& caller, const CommandSwitch& request) {
        WithErrorMessage([&] {
            saver_.EnabledWorkflowWithStatus(caller.project, caller.user, request.workflowId, request.enabled);
        });
        return Ok();
    });

    routes.Post("/chatbot/delete", Right::Write, [this](const Caller& caller, const CommandDeletion& request) {
        // The lookup within the caller's project comes before the deletion. A workflow without a
        // command there raises an error, and then the account below is left alone too.
        if (request.workflowId > 0) {
            if (!commands_.GetChatBotByWorkflowId(caller.project, request.workflowId))
                throw base::Error(kInternal, std::string(kInternal), "no command of this workflow");
            saver_.DeleteWorkflow(caller.project, caller.user, {request.workflowId});
        }
        // Runs with or without a workflow, so an account that no workflow uses can be deleted as
        // well.
        if (request.bot == "weixin-kefu" && !request.botId.empty()) {
            WithErrorMessage([&] { accounts_.DelWeiXinKeFu(caller.project, request.botId); });
            accounts_.SyncLater(caller.project, caller.user);
        }
        // The counts are fixed, because a failure leaves this handler as an exception and never as
        // a failedNum.
        return Ok(json::Object{{"successNum", 1}, {"failedNum", 0}});
    });
}

void ChatbotApi::RegisterFigures(Routes& routes) {
    // An id of 0, the default, selects the newest command. Both lookups are given the caller's
    // project, and the result can be empty, which callers must check.
    const auto find = [this](const Caller& caller, const FiguresRequest& request) {
        return request.chatbotId != 0 ? commands_.GetChatbot(caller.project, request.chatbotId)
                                      : commands_.GetLatestChatBot(caller.project);
    };
    // Shared by the three daily routes, which differ only in `counter`, a pointer to the
    // BotFigures method to call. The routes copy this lambda, and with it `find`, since both are
    // locals that are gone once registration ends.
    const auto count = [this, find](const Caller& caller, const FiguresRequest& request, auto counter) {
        DailyMessages figures;
        const auto command = find(caller, request);
        // Without a command the dates are not even looked at, so an overlong period is not refused
        // here. Without dates, the answer still carries the command's id and name.
        if (!command) return figures;
        figures.chatbotId = command->id;
        figures.name = command->name;
        figures.dates = DatesFor(caller, request);
        if (figures.dates.empty()) return figures;
        // One query covers the whole period, from the first day to the last, instead of one query
        // per day.
        auto counts =
            (figures_.*counter)(caller.project, command->botId, {figures.dates.front(), figures.dates.back()});
        // Walking the dates rather than the query's result gives each day exactly one entry, in
        // order. Counts of 2, 0 and 5 for three days make a totalReceived of 7.
        for (const std::string& date : figures.dates) {
            figures.counts.push_back(counts[date]);
            figures.totalReceived += counts[date];
        }
        return figures;
    };

    routes.Post("/chatbot/daily_new_users", Right::Read, [count](const Caller& caller, const FiguresRequest& request) {
        // Ok<DailyFigures> takes only the base part of the result, which drops totalReceived from
        // the answer.
        return Ok<DailyFigures>(count(caller, request, &BotFigures::GetChatbotDailyNewUserCountList));
    });
    routes.Post("/chatbot/daily_active_users", Right::Read,
                [count](const Caller& caller, const FiguresRequest& request) {
                    return Ok<DailyFigures>(count(caller, request, &BotFigures::GetChatbotDailyActiveUserCountList));
                });
    routes.Post("/chatbot/daily_received_msg", Right::Read,
                [count](const Caller& caller, const FiguresRequest& request) {
                    return Ok(count(caller, request, &BotFigures::GetChatbotDailyReceivedMsgCountList));
                });

    routes.Post("/chatbot/bot_user_overview", Right::Read,
                [this, find](const Caller& caller, const FiguresRequest& request) {
                    UserOverview overview;
                    const auto command = find(caller, request);
                    if (!command) return Ok(overview);
                    const std::vector<std::string> dates = DatesFor(caller, request);
                    // Comes before the check for dates because the total needs no period, so it is
                    // filled in even when the other figures stay 0.
                    overview.totalUser = figures_.GetTelegramTotalUserCount(caller.project, command->botId);
                    if (dates.empty()) return Ok(overview);
                    const BotFigures::Period period{dates.front(), dates.back()};
                    overview.activeUser = figures_.GetTelegramActiveUserCount(caller.project, command->botId, period);
                    overview.newUser = figures_.GetTelegramNewUserCount(caller.project, command->botId, period);
                    // Whole-number division, rounded down: 10 active users over 7 days give 1. The
                    // return above for empty dates also keeps the divisor from being 0.
                    overview.avgDailyActiveUser = overview.activeUser / std::ssize(dates);
                    return Ok(overview);
                });
}

}  // namespace api
