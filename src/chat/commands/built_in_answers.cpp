/*
 * Writes the replies to the words that every bot knows. To chooses by the word: it lists keywords,
 * explains one command, lists the agents' skills, gives the bot's own help text or ends the
 * person's sessions. Names, descriptions and stock texts are escaped for the platform, while the
 * bot's own help text and tips go out as they are. The word must be a built-in one, because
 * whatever To doesn't recognise ends the sessions.
 */
#include "chat/commands/built_in_answers.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>

#include "agents/cards/agent_cards.h"
#include "agents/hosts/web_chat_config.h"
#include "agents/places/work_places.h"
#include "ai/history/chat_history.h"
#include "base/text/values.h"
#include "chat/bots/asked_agents.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/platform.h"
#include "chat/commands/bot_commands.h"
#include "engine/node.h"
#include "workflows/workflows.h"

namespace chat {
namespace {

// Of 60 keywords, the first 50 in sorted order are shown.
constexpr std::size_t kMaxListed = 50;

// By which people can start something.
std::set<std::string> KeywordsOf(const std::vector<ChatBot>& commands) {
    // A set, so that a keyword shared by several commands is listed once.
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
    // A help text of blanks alone counts as none.
    const bool has_text = !base::Trim(help.helpCmdTip).empty();
    // Must stand before the next branch, which would otherwise answer with an empty list. "/list"
    // itself never greets: without keywords it gets the list's own text for that case.
    if (wants_help && !has_text && KeywordsOf(commands).empty())
        return {"===== help =====", platform.Escape(services_.texts(kGreeting))};
    if (wish.word == "/list" || (wants_help && !has_text))
        return {"===== list =====", List(platform, commands) + "\n" + help.listCmdUnderlineTip};
    if (wish.word == "/skills") return {"===== list =====", GetSkillsListString(platform, commands)};
    if (wish.word == "/man") return {"===== list =====", Manual(wish, platform, commands, help.manCmdUnderlineTip)};
    // Only a bot with a help text of its own gets here; the others were served above.
    if (wants_help) return {"===== help =====", help.helpCmdTip};
    // Of the built-in words only "/end_session" is left.
    EndSessions(platform, message, commands);
    return {"===== notice =====", platform.Escape(services_.texts("session_finished_and_goodbye"))};
}

// Also with workflows that the bot's own ones call. What the person has said to other bots stays.
void BuiltInAnswers::EndSessions(const Platform& platform, const ChatMessage& message,
                                 const std::vector<ChatBot>& commands) {
    // Commands that are switched off are collected too, so a conversation begun before that ends
    // as well. The sets keep a project with several commands from being gone through more than
    // once.
    std::set<std::string> projects;
    std::set<std::int64_t> own;
    for (const ChatBot& command : commands) {
        projects.insert(command.project);
        own.insert(command.workflowId);
    }
    const std::string person = ConversationOf(message);
    for (const std::string& project : projects) {
        // The platform's key doesn't tell its bots apart, so here only conversations with this
        // bot's own workflows may be ended.
        for (const ai::Conversation& each :
             services_.history.ConversationsOf(project, person, std::string(platform.key)))
            if (own.contains(each.workflowId)) services_.history.SetEndSession(each);
        // This place is made from the bot itself, so no check of the workflow is needed, and
        // workflows that have no command here are reached too.
        for (const ai::Conversation& each :
             services_.history.ConversationsOf(project, person, PlaceBehind(platform.key, message.chat.bot)))
            services_.history.SetEndSession(each);
    }
}

std::string BuiltInAnswers::List(const Platform& platform, const std::vector<ChatBot>& commands) const {
    const std::set<std::string> keywords = KeywordsOf(commands);
    std::string text = platform.Escape(services_.texts("list_content_row1")) + "\n\n";
    std::size_t listed = 0;
    for (const std::string& keyword : keywords)
        if (++listed <= kMaxListed) text += fmt::format(" - {}\n", platform.Escape(keyword));
    // The heading stays in both cases; without keywords the second text takes the place of the
    // list.
    return keywords.empty() ? text + platform.Escape(services_.texts("list_content_row2")) + "\n\n" : text;
}

std::string BuiltInAnswers::Manual(const Wish& wish, const Platform& platform, const std::vector<ChatBot>& commands,
                                   const std::string& tip) const {
    const auto escaped = [&](std::string_view text) { return platform.Escape(text); };
    // The argument is all that follows "/man" and must equal the keyword, slash included: neither
    // "/man tea" nor "/man /tea now" finds "/tea".
    const auto command = std::ranges::find_if(
        commands, [&](const ChatBot& each) { return each.enabled && each.keyword == wish.argument; });
    // Trimming removes the blank that "/man" without an argument would leave in front.
    if (command == commands.end())
        return escaped(base::Trim(fmt::format("{} {}", wish.argument, services_.texts("cmd_not_found"))));
    std::string text = fmt::format("{}: {} - {}\n\n", escaped(services_.texts("function")), escaped(command->name),
                                   escaped(command->description));
    // The angle brackets are put around the type before escaping, so that they are escaped with it
    // and can't be taken for markup.
    for (const ChatBotParameter& parameter : ParametersOf(*command))
        text += fmt::format("    -{}  {}  {}\n", escaped(parameter.short_),
                            escaped(fmt::format("<{}>", parameter.type)), escaped(parameter.description));
    return text + tip;
}

// What the bot's agents can do for people. A skill's own description is an instruction to its agent.
std::string BuiltInAnswers::GetSkillsListString(const Platform& platform, const std::vector<ChatBot>& commands) const {
    const std::string language = services_.texts.Language();
    // Keyed by the name shown. A skill that several agents or commands lead to appears once, with
    // the description found first.
    std::map<std::string, std::string> skills;
    for (const ChatBot& command : commands) {
        // A command that is switched off is treated like one whose workflow doesn't exist.
        const auto workflow = command.enabled ? services_.workflows.GetWorkflow(command.workflowId) : std::nullopt;
        if (!workflow) continue;
        services_.agents.ForEachIn(*workflow, [&](const workflows::AppData& agent) {
            for (const agents::Skill& skill : SkillsOf(workflow->project, agent)) {
                const auto found = skill.locales.find(language);
                // Without words in this language the skill's plain name is shown and no
                // description. A translation that lacks just the name keeps its description.
                const auto words = found == skill.locales.end() ? agents::SkillLocaleText() : found->second;
                skills.emplace(words.name.empty() ? skill.name : words.name, words.description);
            }
        });
    }
    std::string text = "Skills List\n\n";
    for (const auto& [name, description] : skills)
        text += fmt::format("- {}{}{}\n\n", platform.Escape(name), description.empty() ? "" : "\n  ",
                            platform.Escape(description));
    return skills.empty() ? text + platform.Escape(services_.texts("list_content_row2")) : text;
}

// Those that the agent has where a customer talks to it.
std::vector<agents::Skill> BuiltInAnswers::SkillsOf(const std::string& project, const workflows::AppData& agent) const {
    // The agent's settings name the skills, unless its uid leads to a card: then the card's choice
    // replaces them. A uid without a card leaves the settings in force.
    const engine::Settings settings(agent.parameters);
    const std::string uid = settings.Trimmed("agent_uid");
    std::vector<std::string> chosen = settings.Texts("skills");
    if (const auto card = uid.empty() ? std::nullopt : services_.cards.GetAgentByUid(uid); card) {
        // A card of another project yields no skills, not even those in the settings.
        if (card->projectId != project) return {};
        // Built as for a stranger, so that the list holds what a customer would get and not what
        // the card's owner may use.
        chosen = BuildWebChatConfig({.node = {.byStranger = true}}, {}, *card, {}).skills;
    }
    // With nothing chosen the folders needn't be read.
    if (chosen.empty()) return {};
    std::vector<agents::Skill> skills = GetSkills(services_.places.SkillFolders(project, uid));
    // Folders can hold more skills than were chosen, and a chosen one without a folder isn't
    // listed.
    std::erase_if(skills, [&](const agents::Skill& skill) { return !skill.IsNamedIn(chosen); });
    return skills;
}

}  // namespace chat
