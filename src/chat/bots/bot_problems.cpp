/*
 * Hands the reason why a bot can't be listened to from one process to others through the cache.
 * Writer and reader build the same key, and both carry on when the cache is unavailable.
 */
#include "chat/bots/bot_problems.h"

#include <fmt/format.h>

#include "state/cache.h"
#include "state/unavailable.h"

namespace chat {
namespace {

constexpr std::chrono::seconds kAttempt(60);  // so long one may take

std::string KeyOf(std::string_view platform, const std::string& bot) {
    return fmt::format("bot_problem#{}#{}", platform, bot);
}

}  // namespace

void BotProblems::Note(std::string_view platform, const std::string& bot, const std::string& problem,
                       std::chrono::seconds until_next) {
    try {
        // With 30 seconds until the next attempt this gives 90, so the note outlasts that attempt.
        cache_.SetCacheValue(KeyOf(platform, bot), problem, (until_next + kAttempt).count());
    } catch (const state::Unavailable&) {
        // The log has it, too.
    }
}

std::string BotProblems::Find(std::string_view platform, const std::string& bot) {
    try {
        return cache_.GetCacheValueString(KeyOf(platform, bot)).value_or("");
    } catch (const state::Unavailable&) {
        return {};
    }
}

}  // namespace chat
