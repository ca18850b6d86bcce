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
#include "chat/commands/words.h"
#include "chat/messages/agent_turns.h"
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

// By which an album is marked as handled, beside its pictures.
std::string AlbumId(const ChatMessage& message) { return "album " + message.album; }

}  // namespace

struct MessageFlow::Turn {
    Platform& platform;
    const Bot& bot;
    const ChatMessage& message;  // a picture has the caption of its album
    const std::string& written;  // the same as it was delivered
};

void MessageFlow::Receive(Platform& platform, const Bot& bot, const ChatMessage& message) {
    if (message.sentAt != base::Time{} && base::Now() - message.sentAt > kMaxAge) {
        base::log::Warning("[{}] message {} is older than a day, ignored", platform.key, message.id);
        return;
    }
    // The same message may reach two processes at once, and two quick ones must not both start an agent.
    const state::LockHandle held = services_.locks.LockOrThrow(fmt::format("chat#{}#{}", bot.id, message.chat.id));
    if (services_.log.WasHandled(bot.id, message.id)) return;
    try {
        // One of its pictures was the reply to a question, or couldn't be taken.
        if (!message.album.empty() && services_.log.WasHandled(bot.id, AlbumId(message)))
            return services_.log.MarkHandled(bot.id, message.id);
        const ChatMessage captioned = WithAlbumsCaption(platform, message);
        Handle({platform, bot, captioned, message.data});
        if (platform.HasCommands() && !message.unread.empty() && !message.IsUnread())
            Say({platform, bot, message, message.data}, message.unread);
    } catch (const storage::Unavailable&) {
        throw;
    } catch (const storage::DuplicateKey&) {
        // It was stored after all, although the last attempt has failed.
    } catch (const base::Error& error) {
        base::log::Error("[{}] nothing can become of the message {}: {} {}", platform.key, message.id, error.what(),
                         error.Cause());
        if (message.wantsAnswer && !message.saysNothing)
            Notify({platform, bot, message, message.data}, "notice_run_failed");
    }
}

// The last picture of the same album.
std::optional<ChatMessage> MessageFlow::PictureBefore(const Platform& platform, const ChatMessage& message) const {
    const auto last = message.album.empty() ? std::nullopt : services_.log.LastOf(message);
    if (!last || last->msg.empty()) return std::nullopt;
    ChatMessage before = platform.Read(message.chat.bot, json::To<json::Object>(json::Parse(last->msg)));
    return before.album == message.album ? std::optional(std::move(before)) : std::nullopt;
}

// Only one picture of an album has its caption, which is for all of them.
ChatMessage MessageFlow::WithAlbumsCaption(const Platform& platform, ChatMessage message) const {
    const auto before = message.caption.empty() ? PictureBefore(platform, message) : std::nullopt;
    if (!before || before->caption.empty()) return message;
    message.caption = before->caption;
    message.data = json::Text(platform.WithCaption(json::To<json::Object>(json::Parse(message.data)), message.caption));
    return message;
}

// First comes what the message is, then who waits for it, and last what starts by it.
void MessageFlow::Handle(const Turn& turn) {
    const auto& [platform, bot, message, written] = turn;
    const std::vector<ChatBot> commands = services_.commands.OfBot(platform.key, bot.id);
    const bool knows_built_ins = bot.Help().enableBuiltinCmd;
    const Wish wish = FindCommand(commands, knows_built_ins, message.Words());
    if (!message.isMenuClick && !wish.IsCommand()) {
        // A command that the bot doesn't know is no reply either: it was mistyped, or its workflow is gone.
        if (IsWrittenAsCommand(wish.word) && services_.replies.IsAsked(message)) return SayUnknown(turn);
        if (Reply(turn)) return;
    }

    const bool can_start = !message.isMenuClick && (!message.Words().empty() || platform.TakesAnyKind());
    if (can_start && !wish.isBuiltIn && (!wish.command || wish.command->keyword == kAnyText))
        if (const ChatBot* const asking = FindAsking(turn, commands)) return Start(turn, *asking);
    if (can_start && !wish.command && !message.Words().starts_with('/') && message.wantsAnswer)
        if (const ChatBot* const busy = FindBusy(turn, commands)) return Start(turn, *busy);
    if (wish.command && can_start && wish.command->enabled && NeedsHelp(message.Words(), *wish.command))
        return AnswerBuiltIn(turn, {.word = "/man", .argument = wish.command->keyword}, commands);
    // Whoever presses "/start" while a question is open has no use for a second one.
    const bool is_greeting = wish.isBuiltIn && wish.command && services_.replies.IsAsked(message);
    if (wish.command && can_start && !is_greeting) return Start(turn, *wish.command);
    if (wish.isBuiltIn && knows_built_ins) return AnswerBuiltIn(turn, wish, commands);
    base::log::Debug("[{}] no command of the bot {} fits the message {}", platform.key, bot.credentialId, message.id);
    const bool is_said = !message.Words().empty() && !message.Words().starts_with('/');
    if (is_said && message.wantsAnswer && knows_built_ins) return AnswerBuiltIn(turn, {.word = "/help"}, commands);
    SayUnknown(turn);
}

// Whether the message was for a node that waits for this person's reply. Only words are one.
bool MessageFlow::Reply(const Turn& turn) {
    const ChatMessage& message = turn.message;
    if (!message.Words().empty())
        return services_.replies.Deliver(message,
                                         [&turn](storage::Connection& connection) { MarkHandled(connection, turn); });
    if (!services_.replies.IsAsked(message)) return false;
    if (!message.saysNothing) Notify(turn, message.unread.empty() ? "notice_answer_unwritten" : message.unread);
    return true;
}

// Nothing starts by the message.
void MessageFlow::SayUnknown(const Turn& turn) {
    const ChatMessage& message = turn.message;
    if (!message.wantsAnswer || message.saysNothing) return;
    const std::vector<std::string_view> words = WordsOf(message.Words());
    const std::string_view word = words.empty() ? "" : CommandWord(words.front());
    if (word == "/start" || word == "/help") Notify(turn, kGreeting);
    else if (!message.Words().empty()) Notify(turn, "notice_invalid_command");
    else Notify(turn, message.unread.empty() ? "notice_kind_unread" : message.unread);
}

void MessageFlow::AnswerBuiltIn(const Turn& turn, const Wish& wish, const std::vector<ChatBot>& commands) {
    const BuiltInAnswers::Answer answer = services_.builtIns.To(wish, turn.platform, turn.message, commands);
    MarkHandled(turn);
    services_.answers.Answer(turn.bot, "answer " + wish.word,
                             [&platform = turn.platform, message = turn.message, answer] {
                                 platform.Help(message, answer.title, answer.text);
                             });
}

void MessageFlow::MarkHandled(storage::Connection& connection, const Turn& turn) {
    const ChatMessage& message = turn.message;
    MessageLog::MarkHandled(connection, turn.bot.id, message.id);
    if (!message.album.empty()) MessageLog::MarkHandled(connection, turn.bot.id, AlbumId(message));
}

void MessageFlow::MarkHandled(const Turn& turn) {
    services_.databases.Main().Write([&](storage::Connection& connection) { MarkHandled(connection, turn); });
}

void MessageFlow::Notify(const Turn& turn, std::string_view key) {
    MarkHandled(turn);
    Say(turn, key);
}

void MessageFlow::Say(const Turn& turn, std::string_view key) {
    services_.answers.Answer(turn.bot, "answer a message",
                             [&platform = turn.platform, chat = turn.message.chat, text = services_.texts(key)] {
                                 platform.Say(chat, "===== notice =====", text, {});
                             });
}

void MessageFlow::Start(const Turn& turn, const ChatBot& command) {
    const auto& [platform, bot, message, written] = turn;
    const auto workflow = services_.workflows.GetWorkflow(command.workflowId);
    if (!workflow || !workflow->enabled)
        return message.saysNothing ? MarkHandled(turn) : Notify(turn, "notice_command_not_enable");
    if (!platform.Permits(bot.project, json::To<std::vector<std::string>>(json::Parse(command.targets)),
                          message.sender)) {
        base::log::Info("[{}] {} may not use the command {}", platform.key, message.sender, command.id);
        return Notify(turn, "notice_no_permission");
    }
    TelegramMsg row{.workflowId = command.workflowId,
                    .updateId = message.updateId,
                    .msgtype = command.msgType,
                    .msg = message.data,
                    .date = message.date,
                    .userId = message.sender,
                    .userFirstName = message.senderName,
                    .chatId = message.chat.id,
                    .botId = bot.id};
    std::string busy;  // the run whose agent comes first
    if (AsksAgents(platform, message) && services_.agents.AreIn(*workflow)) {
        if (message.saysNothing) return;
        if (message.IsUnread() || (IsBuiltInWord(message.Words()) && platform.HasCommands())) return SayUnknown(turn);
        if (const auto refusal = platform.RefusalOf(message); !refusal.empty()) return Notify(turn, refusal);
        row.msg = written;  // its pictures are one question, with one caption
        busy = services_.turns.FindBusy(command.project, row);
        row.executionUid = busy;
        // Each command is a question of its own, also with several pictures.
        const bool is_own = MatchesKeyword(command, message.Words()) && !PictureBefore(platform, message);
        if (!busy.empty() && !is_own && services_.log.Join(command.project, row, message.id)) return;
        row.takesMore = message.mayHaveMore || !busy.empty();
    }
    // Whoever has one question waiting knows that he has to wait.
    const bool is_told = busy.empty() || services_.log.TakesMore(command.project, busy);
    const auto store = [&, &id = message.id](storage::Connection& connection, const std::string& started) {
        MessageLog::MarkHandled(connection, row.botId, id);
        row.executionUid = started;
        services_.log.AddTelegramMsg(connection, row);
    };
    const std::string uid =
        services_.runs.CreateExecution({.kind = runs::StartKind::Outside,
                                        .workflow = runs::StoredWorkflow(*workflow),
                                        .data = row.msg,
                                        .executor = message.sender,
                                        .byStranger = !platform.IsMember(workflow->project, message.sender),
                                        .extraWrite = store,
                                        .ifUnclear = runs::IfUnclear::KeepIt});
    if (uid.empty()) return Notify(turn, "notice_workflow_busy");
    base::log::Info("[{}] a message to the bot {} has started {}", platform.key, bot.credentialId, uid);
    if (!is_told) Say(turn, "notice_agent_thinking_wait");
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

// The command whose agent is about to answer this person: what he adds meanwhile is for it, though no command fits.
const ChatBot* MessageFlow::FindBusy(const Turn& turn, const std::vector<ChatBot>& commands) const {
    const auto last = services_.log.LastOf(turn.message);
    const auto busy = std::ranges::find_if(
        commands, [&](const ChatBot& each) { return last && each.enabled && each.workflowId == last->workflowId; });
    return busy != commands.end() && services_.agents.AreThinking(busy->project, last->executionUid) ? &*busy : nullptr;
}

}  // namespace chat
