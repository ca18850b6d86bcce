#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "chat/bots/bot.h"
#include "chat/commands/command_match.h"

namespace ai {
class ChatHistory;
}

namespace chat {

class ChatTexts;
class Platform;

// The key of the text by which a bot greets somebody who has opened its chat.
inline constexpr std::string_view kGreeting = "notice_greeting";

// What bots answer to the commands that all of them know.
class BuiltInAnswers {
public:
    BuiltInAnswers(ai::ChatHistory& history, const ChatTexts& texts, const std::filesystem::path& server_folder)
        : history_(history), texts_(texts), server_folder_(server_folder) {}

    struct Answer {
        std::string title;
        std::string text;  // in the platform's own markup
    };
    // `commands` are those of the bot.
    Answer To(const Wish& wish, const Platform& platform, const ChatMessage& message,
              const std::vector<ChatBot>& commands);

private:
    std::string List(const Platform& platform, const std::vector<ChatBot>& commands) const;
    std::string Manual(const Wish& wish, const Platform& platform, const std::vector<ChatBot>& commands,
                       const std::string& tip) const;
    std::string GetSkillsListString(const Platform& platform) const;
    void EndSessions(const Platform& platform, const ChatMessage& message, const std::vector<ChatBot>& commands);

    ai::ChatHistory& history_;
    const ChatTexts& texts_;
    const std::filesystem::path server_folder_;
};

}  // namespace chat
