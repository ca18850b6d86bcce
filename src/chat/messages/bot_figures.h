#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "storage/database.h"

namespace chat {

// How much a project's bots are used, counted in the log of their messages. Days are those of the server's clock,
// "2025-03-01"; a period holds its first and its last one.
class BotFigures {
public:
    struct Period {
        std::string first;
        std::string last;
    };
    // Days without any are missing.
    using Daily = std::map<std::string, std::int64_t>;

    explicit BotFigures(storage::Databases& databases) : databases_(databases) {}

    // People count as new on the day of their first message to any bot.
    Daily GetChatbotDailyNewUserCountList(const std::string& project, const std::string& bot_id, const Period& period);
    Daily GetChatbotDailyActiveUserCountList(const std::string& project, const std::string& bot_id,
                                             const Period& period);
    Daily GetChatbotDailyReceivedMsgCountList(const std::string& project, const std::string& bot_id,
                                              const Period& period);

    std::int64_t GetTelegramTotalUserCount(const std::string& project, const std::string& bot_id);
    std::int64_t GetTelegramActiveUserCount(const std::string& project, const std::string& bot_id,
                                            const Period& period);
    // Of the active ones those who had written to no bot before the period.
    std::int64_t GetTelegramNewUserCount(const std::string& project, const std::string& bot_id, const Period& period);

private:
    Daily Count(const std::string& project, std::string_view sql, const std::string& bot_id, const Period& period);

    storage::Databases& databases_;
};

}  // namespace chat
