#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "chat/bots/bot.h"
#include "chat/commands/command_match.h"

namespace agents {
class AgentCards;
class WorkPlaces;
struct Skill;
}  // namespace agents
namespace ai {
class ChatHistory;
}
namespace workflows {
class Workflows;
struct AppData;
}  // namespace workflows

namespace chat {

class AskedAgents;
class ChatTexts;
class Platform;

// The key of the text by which a bot greets somebody who has opened its chat.
inline constexpr std::string_view kGreeting = "notice_greeting";

// What bots answer to the commands that all of them know.
class BuiltInAnswers {
public:
    struct Services {
        ai::ChatHistory& history;
        workflows::Workflows& workflows;
        AskedAgents& agents;
        agents::AgentCards& cards;
        const agents::WorkPlaces& places;
        const ChatTexts& texts;
    };
    explicit BuiltInAnswers(const Services& services) : services_(services) {}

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
    std::string GetSkillsListString(const Platform& platform, const std::vector<ChatBot>& commands) const;
    std::vector<agents::Skill> SkillsOf(const std::string& project, const workflows::AppData& agent) const;
    void EndSessions(const Platform& platform, const ChatMessage& message, const std::vector<ChatBot>& commands);

    const Services services_;
};

}  // namespace chat
