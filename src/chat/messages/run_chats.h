#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "agents/hosts/bot_chat.h"
#include "chat/bots/bot.h"
#include "runs/records/run_signal.h"
#include "storage/database.h"

namespace runs {
class Runs;
}
namespace state {
class Cache;
}

namespace chat {

class Bots;
class ChatTexts;
class MessageLog;
class Platform;
struct WaitForReplyAppInst;
struct WeiXinOfficialAccountMsg;

// Finds the chat in which a run was started, from what the run itself knows: so each process can answer there, also
// after a restart.
class RunChats final : public agents::BotChats {
public:
    RunChats(Bots& bots, runs::Runs& runs, storage::Databases& databases, state::Cache& cache, MessageLog& log,
             const ChatTexts& texts)
        : bots_(bots), runs_(runs), databases_(databases), cache_(cache), log_(log), texts_(texts) {}

    std::unique_ptr<agents::BotChat> Of(const runs::Run& run, const std::stop_token& stop) override;
    std::optional<agents::ConversationKey> ConversationOf(const runs::Run& run) override;
    std::optional<std::string> AnswerToNoWords(const runs::Run& run) override;
    // Whether nobody has asked anything, as by a sticker: an agent's answer to that is empty, and nothing is sent.
    bool AsksNothing(const runs::Run& run) { return AnswerToNoWords(run) == ""; }
    // The key of what a bot with commands tells whoever has started the run without asking anything: that it can't take
    // this, or that he may write where he has only mentioned it. "" for all others.
    static std::string_view NoticeToNoWords(const runs::Run& run, const ChatMessage& message);
    std::vector<std::string> FilesOf(const runs::Run& run) override;
    // Those that came with the message that has started this run itself, whether or not its bot is still there.
    static std::vector<std::string> FilesAtStartOf(const runs::Run& run);

    // The folders of the project in which agents work for who talks to this run, also in workflows that it calls.
    std::vector<std::filesystem::path> FoldersOf(const runs::Run& run);

    struct Origin {
        Platform& platform;
        ChatMessage message;  // its chat is where answers go
    };
    // Nothing when no message has started the run, or its bot is gone.
    std::optional<Origin> OriginOf(const runs::Run& run) const;

    // Whatever writes to people in a run notes it here: where this is the chat or the person whose message has started
    // the run, that one has an answer.
    void NoteAnswer(const runs::Run& run, std::string_view receiver);
    // The same where somebody has answered a question there: from then on he waits anew.
    void NoteReply(const runs::Run& run, std::string_view receiver);
    // A crash may make it forget.
    bool HasAnswered(const runs::Run& run);

    // The member of an agent's output that holds what it has yet to say in the chat.
    static constexpr std::string_view kUnsent = "unsent";
    // Answers go out in the order of the questions. These find an agent that has yet to give its answer in the same
    // conversation, to an earlier question or to the next one.
    std::optional<runs::InstanceKey> FindUnsentBefore(const runs::Run& run) const;
    std::optional<runs::InstanceKey> FindUnsentAfter(const runs::Run& run) const;

    // Fills in whether the person whom a node of this run is about to ask has begun all this himself, and how. False
    // when he has given the same command again since: the later run asks him, and this one nothing.
    bool MayAsk(const runs::Run& run, WaitForReplyAppInst& question) const;

    // Whether an earlier question of the same person to the same workflow is with a language model. A later one waits
    // for its answer, as the model would give it out of turn. Nobody knows this of runs on "fast".
    bool HasModelBefore(const runs::Run& run) const override;

    // With what an agent starts this kind of workflow, as its tool, for somebody who is no member of the project. That
    // one may have talked it into naming somebody else as a message's sender: a bot's workflow gets what he has written
    // himself, with the text that the agent has chosen. Throws Error where he has written none at that platform.
    std::string WithRealSender(const std::string& project, const std::string& agents_run, std::string_view trigger,
                               const std::string& data) const;

private:
    // Whether the message that has started this run came from there.
    bool HasBegunWith(const runs::Run& run, std::string_view receiver) const;
    // Whether a stranger may have named somebody else as the sender: a run that another one starts gets its message
    // from there, where only what he has written himself proves who he is.
    bool IsClaimed(const runs::Run& run, const Origin& origin) const;
    // Of the message that has started this run, or the one that has called it. Nothing for one that is only claimed.
    std::optional<Origin> OriginBehind(const runs::Run& run) const;
    // Follows so many runs that others only claim to come from.
    std::optional<agents::ConversationKey> ConversationOf(const runs::Run& run, int callers);
    // The open runs in the conversation, in the order of the questions, before this one or behind it.
    std::vector<std::shared_ptr<runs::Run>> OthersOf(const runs::Run& run, bool is_earlier) const;
    std::optional<runs::InstanceKey> FindUnsent(const runs::Run& run, bool is_earlier) const;
    // Official accounts start workflows of any kind, with nothing but the text.
    std::optional<WeiXinOfficialAccountMsg> OfficialMessageOf(const runs::Run& run) const;

    Bots& bots_;
    runs::Runs& runs_;
    storage::Databases& databases_;
    state::Cache& cache_;
    MessageLog& log_;
    const ChatTexts& texts_;
};

}  // namespace chat
