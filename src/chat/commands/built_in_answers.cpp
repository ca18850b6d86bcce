#include "chat/commands/built_in_answers.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "agents/skills/skills.h"
#include "ai/history/chat_history.h"
#include "base/text/values.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/platform.h"
#include "chat/commands/bot_commands.h"

namespace chat {
namespace {

constexpr std::size_t kMaxListed = 50;

// By which people can start something.
std::set<std::string> KeywordsOf(const std::vector<ChatBot>& commands) {
    std::set<std::string> keywords;
    for (const ChatBot& command : commands)
        if (command.enabled && command.keyword != kAnyText) keywords.insert(command.keyword);
    return keywords;
}

}  // namespace

BuiltInAnswers::Answer BuiltInAnswers::To(const Wish& wish, const Platform& platform, const ChatMessage& message,
                                          const std::vector<ChatBot>& commands) {
    const BotHelp help = message.chat.bot.Help();
    // Whoever opens a chat presses "/start": without a text of the bot's own, its commands say what it is for.
    const bool wants_help = wish.word == "/help" || wish.word == "/start";
    const bool has_text = !base::Trim(help.helpCmdTip).empty();
    if (wants_help && !has_text && KeywordsOf(commands).empty())
        return {"===== help =====", platform.Escape(texts_(kGreeting))};
    if (wish.word == "/list" || (wants_help && !has_text))
        return {"===== list =====", List(platform, commands) + "\n" + help.listCmdUnderlineTip};
    if (wish.word == "/skills") return {"===== list =====", GetSkillsListString(platform)};
    if (wish.word == "/man") return {"===== list =====", Manual(wish, platform, commands, help.manCmdUnderlineTip)};
    if (wants_help) return {"===== help =====", help.helpCmdTip};
    EndSessions(platform, message, commands);
    return {"===== notice =====", platform.Escape(texts_("session_finished_and_goodbye"))};
}

// Also with workflows that the bot's own ones call. What the person has said to other bots stays.
void BuiltInAnswers::EndSessions(const Platform& platform, const ChatMessage& message,
                                 const std::vector<ChatBot>& commands) {
    std::set<std::string> projects;
    std::set<std::int64_t> own;
    for (const ChatBot& command : commands) {
        projects.insert(command.project);
        own.insert(command.workflowId);
    }
    const std::string person = ConversationOf(message);
    for (const std::string& project : projects) {
        for (const ai::Conversation& each : history_.ConversationsOf(project, person, std::string(platform.key)))
            if (own.contains(each.workflowId)) history_.SetEndSession(each);
        for (const ai::Conversation& each :
             history_.ConversationsOf(project, person, PlaceBehind(platform.key, message.chat.bot)))
            history_.SetEndSession(each);
    }
}

std::string BuiltInAnswers::List(const Platform& platform, const std::vector<ChatBot>& commands) const {
    const std::set<std::string> keywords = KeywordsOf(commands);
    std::string text = platform.Escape(texts_("list_content_row1")) + "\n\n";
    std::size_t listed = 0;
    for (const std::string& keyword : keywords)
        if (++listed <= kMaxListed) text += fmt::format(" - {}\n", platform.Escape(keyword));
    return keywords.empty() ? text + platform.Escape(texts_("list_content_row2")) + "\n\n" : text;
}

std::string BuiltInAnswers::Manual(const Wish& wish, const Platform& platform, const std::vector<ChatBot>& commands,
                                   const std::string& tip) const {
    const auto escaped = [&](std::string_view text) { return platform.Escape(text); };
    const auto command = std::ranges::find_if(
        commands, [&](const ChatBot& each) { return each.enabled && each.keyword == wish.argument; });
    if (command == commands.end())
        return escaped(base::Trim(fmt::format("{} {}", wish.argument, texts_("cmd_not_found"))));
    std::string text = fmt::format("{}: {} - {}\n\n", escaped(texts_("function")), escaped(command->name),
                                   escaped(command->description));
    for (const ChatBotParameter& parameter : ParametersOf(*command))
        text += fmt::format("    -{}  {}  {}\n", escaped(parameter.short_),
                            escaped(fmt::format("<{}>", parameter.type)), escaped(parameter.description));
    return text + tip;
}

std::string BuiltInAnswers::GetSkillsListString(const Platform& platform) const {
    std::string text = "Skills List\n\n";
    const std::filesystem::path folder = server_folder_ / "skills";
    for (const agents::Skill& skill : agents::GetSkills({{folder, base::Folder(folder)}}))
        text += fmt::format("- {}{}{}\n\n", platform.Escape(skill.name), skill.description.empty() ? "" : "\n  ",
                            platform.Escape(skill.description));
    return text;
}

}  // namespace chat
