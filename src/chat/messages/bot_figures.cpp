/*
 * Counts how a project's bots are used, with one SQL query on `telegram_msg` for each figure. The
 * daily lists share `Count`, which binds the bot and both ends of the period and gathers the rows
 * in a map; the other figures read a single number. Days are compared as text, which works since
 * "2025-02-27" sorts before "2025-03-01". Nothing is kept between calls.
 */
#include "chat/messages/bot_figures.h"

#include <fmt/format.h>

namespace chat {
namespace {

// The first messages of people to a bot in a period, unless they had written to another one before that day.
constexpr std::string_view kNewPeople =
    "from telegram_msg as people where bot_id=? and is_first=1 and day>=? and day<=? and not exists "
    "(select 1 from telegram_msg as earlier where earlier.user_id=people.user_id and earlier.day<{})";

}  // namespace

// The statement must have three placeholders, in the order bot, first day, last day, and yield a
// day and a number. A day without rows forms no group, and so gets no entry.
BotFigures::Daily BotFigures::Count(const std::string& project, std::string_view sql, const std::string& bot_id,
                                    const Period& period) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        const storage::Bound values[] = {std::string_view(bot_id), std::string_view(period.first),
                                         std::string_view(period.last)};
        Daily counts;
        for (const auto rows = connection.Run(sql, values); rows->Next();) counts[rows->Text(0)] = rows->Integer(1);
        return counts;
    });
}

BotFigures::Daily BotFigures::GetChatbotDailyNewUserCountList(const std::string& project, const std::string& bot_id,
                                                              const Period& period) {
    // The inner call puts the row's own day into the subquery, so no fourth value is needed.
    // Whoever writes to another bot on March 2 and to this one on March 3 is not new on March 3.
    return Count(project, fmt::format("select day, count(*) {} group by day", fmt::format(kNewPeople, "people.day")),
                 bot_id, period);
}

BotFigures::Daily BotFigures::GetChatbotDailyActiveUserCountList(const std::string& project, const std::string& bot_id,
                                                                 const Period& period) {
    // Somebody who writes on two days counts on both, so the sum of the days may exceed
    // `GetTelegramActiveUserCount`.
    return Count(project,
                 "select day, count(distinct user_id) from telegram_msg where bot_id=? and day>=? and day<=? "
                 "group by day",
                 bot_id, period);
}

BotFigures::Daily BotFigures::GetChatbotDailyReceivedMsgCountList(const std::string& project, const std::string& bot_id,
                                                                  const Period& period) {
    return Count(project, "select day, count(*) from telegram_msg where bot_id=? and day>=? and day<=? group by day",
                 bot_id, period);
}

std::int64_t BotFigures::GetTelegramTotalUserCount(const std::string& project, const std::string& bot_id) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        // Needs no `distinct`, as long as each person has a single row with `is_first=1` for each
        // bot.
        return connection.Value<std::int64_t>("select count(*) from telegram_msg where bot_id=? and is_first=1", bot_id)
            .value_or(0);
    });
}

std::int64_t BotFigures::GetTelegramActiveUserCount(const std::string& project, const std::string& bot_id,
                                                    const Period& period) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return connection
            .Value<std::int64_t>(
                "select count(distinct user_id) from telegram_msg where bot_id=? and day>=? and day<=?", bot_id,
                period.first, period.last)
            .value_or(0);
    });
}

std::int64_t BotFigures::GetTelegramNewUserCount(const std::string& project, const std::string& bot_id,
                                                 const Period& period) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        // The first day is bound twice: the last placeholder is the one in the subquery. Hence
        // somebody who wrote to another bot within the period, but before he came to this one, is
        // new here and missing in the daily list.
        return connection
            .Value<std::int64_t>("select count(*) " + fmt::format(kNewPeople, "?"), bot_id, period.first, period.last,
                                 period.first)
            .value_or(0);
    });
}

}  // namespace chat
