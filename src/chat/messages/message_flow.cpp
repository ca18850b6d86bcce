#include "chat/messages/message_flow.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "ai/history/chat_history.h"
#include "base/log/log.h"
#include "chat/bots/answer_queue.h"
#include "chat/bots/asked_agents.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/platform.h"
#include "chat/commands/bot_commands.h"
#include "chat/commands/bot_flags.h"
#include "chat/commands/built_in_answers.h"
#include "chat/messages/awaited_replies.h"
#include "chat/messages/message_log.h"
#include "runs/runs.h"
#include "state/locks.h"
#include "workflows/workflows.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr auto kMaxAge = 24h;

// Whether a workflow's agents are asked about a message. One that gets each as it is may have other uses for a picture,
// or for the news that somebody has opened the chat.
bool AsksAgents(const Platform& platform, const ChatMessage& message) {
    return platform.HasCommands() || !message.Words().empty();
}

}  // namespace

struct MessageFlow::Turn {
    Platform& platform;
    const Bot& bot;
    const ChatMessage& message;
};

void MessageFlow::Receive(Platform& platform, const Bot& bot, const ChatMessage& message) {
    if (message.sentAt != base::Time{} && base::Now() - message.sentAt > kMaxAge) {
        base::log::Warning("[{}] message {} is older than a day, ignored", platform.key, message.id);
        return;
    }
    // The same message may reach two processes at once, and two quick ones must not both start an agent.
    const state::LockHandle held = services_.locks.LockOrThrow(fmt::format("chat#{}#{}", bot.id, message.chat.id));
    if (services_.log.WasHandled(bot.id, message.id)) return;
    const Turn turn{platform, bot, message};
    const std::string_view unread = platform.HasCommands() ? message.unread : "";
    try {
        if (!unread.empty() && message.Words().empty()) return Notify(turn, unread);
        Handle(turn);
        if (!unread.empty()) Say(turn, unread);
    } catch (const storage::Unavailable&) {
        throw;
    } catch (const storage::DuplicateKey&) {
        // It was stored after all, although the last attempt has failed.
    } catch (const base::Error& error) {
        base::log::Error("[{}] nothing can become of the message {}: {} {}", platform.key, message.id, error.what(),
                         error.Cause());
    }
}

void MessageFlow::Handle(const Turn& turn) {
    const auto& [platform, bot, message] = turn;
    const auto mark = [&bot = bot, &message = message](storage::Connection& connection) {
        MessageLog::MarkHandled(connection, bot.id, message.id);
    };
    if (!message.isMenuClick && services_.replies.Deliver(message, mark)) return;

    const std::vector<ChatBot> commands = services_.commands.OfBot(platform.key, bot.id);
    const bool knows_built_ins = bot.Help().enableBuiltinCmd;
    const Wish wish = FindCommand(commands, knows_built_ins, message.Words());
    const bool can_start = !message.isMenuClick && (!message.Words().empty() || platform.TakesAnyKind());
    if (can_start && !wish.isBuiltIn && (!wish.command || wish.command->keyword == kAnyText))
        if (const ChatBot* const asking = FindAsking(turn, commands)) return Start(turn, *asking);
    if (wish.command && can_start && wish.command->enabled && NeedsHelp(message.Words(), *wish.command))
        return AnswerBuiltIn(turn, {.word = "/man", .argument = wish.command->keyword}, commands);
    if (wish.command && can_start) return Start(turn, *wish.command);
    if (wish.isBuiltIn && knows_built_ins) return AnswerBuiltIn(turn, wish, commands);
    if (message.isSpoken && services_.replies.IsAsked(message)) return Notify(turn, "notice_voice_unheard");
    base::log::Debug("[{}] no command of the bot {} fits the message {}", platform.key, bot.credentialId, message.id);
    if (message.wantsAnswer) Notify(turn, "notice_invalid_command");
}

void MessageFlow::AnswerBuiltIn(const Turn& turn, const Wish& wish, const std::vector<ChatBot>& commands) {
    const BuiltInAnswers::Answer answer = services_.builtIns.To(wish, turn.platform, turn.message, commands);
    services_.log.MarkHandled(turn.bot.id, turn.message.id);
    services_.answers.Answer(turn.bot, "answer " + wish.word,
                             [&platform = turn.platform, message = turn.message, answer] {
                                 platform.Help(message, answer.title, answer.text);
                             });
}

void MessageFlow::Notify(const Turn& turn, std::string_view key) {
    services_.log.MarkHandled(turn.bot.id, turn.message.id);
    Say(turn, key);
}

void MessageFlow::Say(const Turn& turn, std::string_view key) {
    services_.answers.Answer(turn.bot, "answer a message",
                             [&platform = turn.platform, chat = turn.message.chat, text = services_.texts(key)] {
                                 platform.Say(chat, "===== notice =====", text, {});
                             });
}

void MessageFlow::Start(const Turn& turn, const ChatBot& command) {
    const auto& [platform, bot, message] = turn;
    const auto workflow = services_.workflows.GetWorkflow(command.workflowId);
    if (!workflow || !workflow->enabled) return Notify(turn, "notice_command_not_enable");
    if (!platform.Permits(bot.project, json::To<std::vector<std::string>>(json::Parse(command.targets)),
                          message.sender)) {
        base::log::Info("[{}] {} may not use the command {}", platform.key, message.sender, command.id);
        return Notify(turn, "notice_no_permission");
    }
    if (AsksAgents(platform, message) && services_.agents.AreIn(*workflow)) {
        if (IsBuiltInWord(message.Words()) && platform.HasCommands()) return;  // which this bot doesn't answer
        if (message.saysNothing) {
            // Groups have other listeners.
            if (message.isSpoken && !message.chat.isGroup) Notify(turn, "notice_voice_unheard");
            return;
        }
        if (IsThinking(turn, command)) return Notify(turn, "notice_agent_thinking_wait");
        if (const auto refusal = platform.RefusalOf(message); !refusal.empty()) return Notify(turn, refusal);
    }
    const auto store = [&, &bot = bot, &message = message](storage::Connection& connection,
                                                           const std::string& started) {
        MessageLog::MarkHandled(connection, bot.id, message.id);
        MessageLog::AddTelegramMsg(connection, {.executionUid = started,
                                                .workflowId = command.workflowId,
                                                .updateId = message.updateId,
                                                .msgtype = command.msgType,
                                                .msg = message.data,
                                                .date = message.date,
                                                .userId = message.sender,
                                                .userFirstName = message.senderName,
                                                .chatId = message.chat.id,
                                                .botId = bot.id});
    };
    const std::string uid =
        services_.runs.CreateExecution({.kind = runs::StartKind::Outside,
                                        .workflow = runs::StoredWorkflow(*workflow),
                                        .data = message.data,
                                        .executor = message.sender,
                                        .byStranger = !platform.IsMember(workflow->project, message.sender),
                                        .extraWrite = store,
                                        .ifUnclear = runs::IfUnclear::KeepIt});
    if (uid.empty()) return Notify(turn, "notice_workflow_busy");
    base::log::Info("[{}] a message to the bot {} has started {}", platform.key, bot.credentialId, uid);
}

// Whether the agent that this person asked last hasn't answered yet.
bool MessageFlow::IsThinking(const Turn& turn, const ChatBot& command) const {
    const auto last = services_.log.LastOf(command.project, turn.message, command.workflowId);
    if (!last || !services_.agents.AreThinking(command.project, last->executionUid, last->createAt)) return false;
    if (last->msg.empty()) return true;
    const ChatMessage asked = turn.platform.Read(turn.bot, json::To<json::Object>(json::Parse(last->msg)));
    // Nobody can wait between the pictures that he sends together.
    const std::string& album = turn.message.album;
    return AsksAgents(turn.platform, asked) && (album.empty() || asked.album != album);
}

// The command whose agent has asked this person something: what he writes next is the answer, though no command fits
// it.
const ChatBot* MessageFlow::FindAsking(const Turn& turn, const std::vector<ChatBot>& commands) const {
    std::set<std::string> projects;
    for (const ChatBot& command : commands) {
        if (!command.enabled || !projects.insert(command.project).second) continue;
        for (const ai::LLMChatHistory& question : services_.history.GetOpenQuestions(
                 command.project, ConversationOf(turn.message), std::string(turn.platform.key))) {
            const auto asking = std::ranges::find_if(commands, [&](const ChatBot& each) {
                return each.enabled && each.project == command.project && each.workflowId == question.workflowId;
            });
            if (asking != commands.end()) return &*asking;
        }
    }
    return nullptr;
}

}  // namespace chat
