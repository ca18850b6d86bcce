/*
 * Works out which chat message lies behind a run and answers what depends on it: where to reply,
 * whose conversation and folders an agent uses, which files came along, and whether another run
 * must speak first. Much of it rests on OriginOf, which reads the message anew from the run's
 * trigger data at each call. For a run without a message of its own, several lookups climb to the
 * run that it repeats or that has called it. The order among runs comes from the message log's
 * open runs, while the note that a run has answered is kept in the cache.
 */
#include "chat/messages/run_chats.h"

#include <fmt/format.h>

#include <algorithm>

#include "agents/places/chat_folders.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "chat/bots/bots.h"
#include "chat/bots/called_runs.h"
#include "chat/bots/chat_texts.h"
#include "chat/commands/built_in_answers.h"
#include "chat/messages/awaited_replies.h"
#include "chat/messages/message_log.h"
#include "chat/official_accounts/official_account_message.h"
#include "engine/node.h"
#include "runs/runs.h"
#include "state/cache.h"
#include "workflows/document/live_start.h"
#include "workspace/files/run_files.h"

namespace chat {
namespace {

// More agents don't start each other's workflows in a row.
constexpr int kMaxCallers = 10;

// One day, or 86,400 seconds. A run asked about after its note has lapsed counts as one that
// hasn't answered.
constexpr std::int64_t kAnswerSeconds = 24 * 3600;

// NoteAnswer, NoteReply and HasAnswered have to agree on this key, or a reply wouldn't clear the
// note of the answer before it.
std::string AnswerKey(const runs::Run& run) { return "chat_answer#" + run.Uid(); }

// Takes run.mutex itself. An instance that has ended doesn't count, even if its output still has
// the member, so nobody waits for something that won't be sent any more.
std::optional<runs::InstanceKey> UnsentOf(const runs::Run& run) {
    const std::lock_guard lock(run.mutex);
    for (const runs::Instance& each : run.Instances()) {
        const json::Object* const output = each.output ? each.output->if_object() : nullptr;
        if (output && output->contains(RunChats::kUnsent) && !runs::IsFinal(each.status)) return run.KeyOf(each);
    }
    return std::nullopt;
}

// Also in the runs that it has called.
bool HasModelAtWork(runs::RunReader& reader, const runs::Run& run) {
    {
        const std::lock_guard lock(run.mutex);
        for (const runs::Instance& each : run.Instances()) {
            const workflows::NodeType& type = *run.NodeOf(each).type;
            if (type.converses && type.pool == "models" && !runs::IsFinal(each.status)) return true;
        }
    }
    // The block above has released this run's mutex by now. The recursion locks the called runs
    // one after the other, so this function never holds the mutexes of two runs at once.
    return std::ranges::any_of(CalledRuns(reader, run),
                               [&](const runs::RunPtr& called) { return HasModelAtWork(reader, *called); });
}

}  // namespace

// Goes from the trigger to the platform, from the workflow's start node to the bot's credentials,
// and only then reads the message. Any step that finds nothing ends in nullopt, which callers take
// as "not started by a message" and often answer by looking at another run.
std::optional<RunChats::Origin> RunChats::OriginOf(const runs::Run& run) const {
    const runs::Execution& record = run.Record();
    Platform* const platform = bots_.OfTrigger(record.triggerApp);
    if (!platform) return std::nullopt;
    const workflows::AppData* const start = workflows::LiveStart(run.Definition().Document(), record.triggerApp);
    if (!start) return std::nullopt;
    const engine::Settings settings(start->parameters);
    const auto bot = bots_.Find(*platform, record.project, settings.Integer("cred"));
    if (!bot) return std::nullopt;
    try {
        // A test has no real trigger, so its message is the sample in the start node's parameters.
        const json::Value data = json::Parse(run.IsTest() ? settings.Text("debug_data") : record.triggerData);
        if (!data.is_object()) return std::nullopt;
        return Origin{*platform, platform->Read(*bot, data.get_object())};
    } catch (const storage::Unavailable&) {
        // Has to get past the handler below: if a database that can't be reached looked like a
        // missing message, ConversationOf could put the run into the wrong conversation.
        throw;
    } catch (const base::Error& error) {
        base::log::Debug("no message has started {}: {}", run.Uid(), error.what());
        return std::nullopt;
    }
}

bool RunChats::HasBegunWith(const runs::Run& run, std::string_view receiver) const {
    const std::optional<Origin> origin = OriginOf(run);
    return origin && (receiver == origin->message.chat.id || receiver == origin->message.sender);
}

// Deleting the note makes HasAnswered false again. Errors end in the log, so a cache that fails
// doesn't stop the run, but the old note may then remain.
void RunChats::NoteReply(const runs::Run& run, std::string_view receiver) try {
    if (HasBegunWith(run, receiver)) cache_.DeleteCacheValue(AnswerKey(run));
} catch (const base::Error& error) {
    base::log::Debug("can't note that {} has a reply: {}", run.Uid(), error.what());
}

void RunChats::NoteAnswer(const runs::Run& run, std::string_view receiver) try {
    if (HasBegunWith(run, receiver)) cache_.SetCacheValue(AnswerKey(run), "1", kAnswerSeconds);
} catch (const base::Error& error) {
    base::log::Debug("can't note that {} has answered: {}", run.Uid(), error.what());
}

// A cache that can't be read counts as "no answer yet".
bool RunChats::HasAnswered(const runs::Run& run) try {
    return cache_.IsCacheValueExist(AnswerKey(run));
} catch (const base::Error& error) {
    base::log::Debug("can't tell whether {} has answered: {}", run.Uid(), error.what());
    return false;
}

std::optional<runs::InstanceKey> RunChats::FindUnsentBefore(const runs::Run& run) const {
    return FindUnsent(run, true);
}
std::optional<runs::InstanceKey> RunChats::FindUnsentAfter(const runs::Run& run) const {
    return FindUnsent(run, false);
}

// Splits the conversation's open runs at this one: with A, B and C open, B gets A as earlier and C
// as later. The order of the log is kept, and FindUnsent relies on it.
std::vector<runs::RunPtr> RunChats::OthersOf(const runs::Run& run, bool is_earlier) const {
    const std::optional<Origin> origin = OriginOf(run);
    if (!origin) return {};
    const std::string& project = run.Record().project;
    const std::vector<std::string> open = log_.OpenRunsOf(project, origin->message);
    const auto own = std::ranges::find(open, run.Uid());
    if (own == open.end()) return {};  // a repetition answers no question of its own
    std::vector<runs::RunPtr> others;
    // A run that is still listed but can't be loaded is skipped.
    for (const std::string& uid : is_earlier ? std::vector(open.begin(), own) : std::vector(own + 1, open.end()))
        if (runs::RunPtr other = runs_.Reader().Load(project, uid)) others.push_back(std::move(other));
    return others;
}

// Every early return is true, so only the last check can refuse. The question is filled in as far
// as the checks get: ownRun once the receiver proves to be the one who began, command and givenAt
// only while nobody has answered in this run.
bool RunChats::MayAsk(const runs::Run& run, WaitForReplyAppInst& question) const {
    const runs::RunPtr caller = run.link ? runs_.Reader().Load(run.Record().project, run.FirstCaller()) : nullptr;
    // Without the first caller nobody can tell who began, so the question goes out with nothing
    // filled in.
    if (run.link && !caller) return true;
    const runs::Run& first = caller ? *caller : run;
    // Nobody writes to a bot by testing a workflow, repeating a run or having an agent start one.
    if (first.IsTest() || !first.Record().firstUid.empty() || !first.Record().pUid.empty()) return true;
    const std::optional<Origin> origin = OriginOf(first);
    if (!origin || AwaitedReplies::ReceiverOf(origin->message) != question.receiver) return true;
    question.ownRun = first.Uid();
    {
        // After an answer in this run, a further question no longer belongs to the opening
        // command, so command stays unset. The block also frees the mutex before OthersOf loads
        // other runs.
        const std::lock_guard lock(run.mutex);
        if (std::ranges::any_of(run.Instances(), &runs::Instance::answered)) return true;
    }
    // The pictures of an album have the same caption, and each is a thing of its own.
    if (origin->message.album.empty()) question.command = origin->message.Words();
    question.givenAt = origin->message.sentAt;
    // If somebody sends "report" twice and both runs are open, the first finds the second with the
    // same workflow and words and may not ask; the second finds none after it and may. Without a
    // command, as for an album, there is nothing to compare.
    return question.command.empty() || std::ranges::none_of(OthersOf(first, false), [&](const runs::RunPtr& later) {
               const std::optional<Origin> again = OriginOf(*later);
               return later->Record().workflowId == first.Record().workflowId && again &&
                      again->message.Words() == question.command;
           });
}

// A called run passes the question up to its caller until it reaches one that nobody has called,
// as only that one can be among the conversation's open runs. A missing caller or an error gives
// false, so the model is asked without waiting.
bool RunChats::HasModelBefore(const runs::Run& run) const try {
    if (run.link) {
        const runs::RunPtr caller = runs_.Reader().Load(run.Record().project, run.link->pUid);
        return caller && HasModelBefore(*caller);
    }
    return std::ranges::any_of(OthersOf(run, true), [&](const runs::RunPtr& other) {
        return other->Record().workflowId == run.Record().workflowId && HasModelAtWork(runs_.Reader(), *other);
    });
} catch (const base::Error& error) {
    base::log::Debug("can't tell which model is asked beside {}: {}", run.Uid(), error.what());
    return false;
}

// Returns the first match in the order of the questions: if runs 1 and 2 both have something
// unsent before run 3, it is that of run 1. An error looks the same as nobody waiting.
std::optional<runs::InstanceKey> RunChats::FindUnsent(const runs::Run& run, bool is_earlier) const try {
    for (const runs::RunPtr& other : OthersOf(run, is_earlier))
        if (auto unsent = UnsentOf(*other)) return unsent;
    return std::nullopt;
} catch (const base::Error& error) {
    base::log::Debug("can't tell who else answers beside {}: {}", run.Uid(), error.what());
    return std::nullopt;
}

// Looks only at the run's own message, not at that of a caller. Null where there is none or where
// the platform has no commands.
std::unique_ptr<agents::BotChat> RunChats::Of(const runs::Run& run, const std::stop_token& stop) {
    const std::optional<Origin> origin = OriginOf(run);
    return origin && origin->platform.HasCommands() ? origin->platform.Talk(origin->message, stop) : nullptr;
}

// An unread message is tested first, so its notice wins over any words that came with it. Blank
// words with files attached still count as a question.
std::string_view RunChats::NoticeToNoWords(const runs::Run& run, const ChatMessage& message) {
    if (message.IsUnread()) return message.unread;
    const bool only_mentions = base::Trim(message.Words()).empty() && FilesAtStartOf(run).empty();
    return only_mentions ? kGreeting : "";
}

// There are three results: nullopt means that there is something to answer, "" that nothing is to
// be sent, and other text is itself the answer. A called run gets the result of its caller.
std::optional<std::string> RunChats::AnswerToNoWords(const runs::Run& run) {
    std::string_view unread;
    if (const std::optional<Origin> origin = OriginOf(run)) {
        const ChatMessage& message = origin->message;
        if (message.saysNothing) return "";
        // Where words start workflows, the bot itself tells what it can't take (MissingAnswers).
        if (origin->platform.HasCommands())
            return NoticeToNoWords(run, message).empty() ? std::nullopt : std::optional<std::string>("");
        unread = message.unread;
    } else if (run.link) {
        const runs::RunPtr caller = runs_.Reader().Load(run.Record().project, run.link->pUid);
        return caller ? AnswerToNoWords(*caller) : std::nullopt;
    } else if (const auto message = OfficialMessageOf(run)) {
        if (message->msgType == "event") return "";
        unread = UnreadIn(message->msgType);
    }
    return unread.empty() ? std::nullopt : std::optional(texts_(unread));
}

std::vector<std::string> RunChats::FilesAtStartOf(const runs::Run& run) {
    const workflows::Definition& definition = run.Definition();
    const auto* const start = workflows::LiveStart(definition.Document(), run.Record().triggerApp);
    if (!start) return {};
    // The pointers below lead into the run's own output, so the lock has to last until the files
    // are copied into the result.
    const std::lock_guard lock(run.mutex);
    const runs::Instance* const begun = run.Newest(definition.Find(start->instId));
    const json::Object* const output = begun && begun->output ? begun->output->if_object() : nullptr;
    const json::Value* const files = output ? output->if_contains("files") : nullptr;
    return files && files->is_array() ? json::To<std::vector<std::string>>(*files) : std::vector<std::string>();
}

// The climb ends at the first run with a message of its own, even if its platform has no commands
// and the result is empty. A run that is repeated comes before a caller.
std::vector<std::string> RunChats::FilesOf(const runs::Run& run) {
    const runs::Execution& record = run.Record();
    if (const auto origin = OriginOf(run))
        return origin->platform.HasCommands() ? FilesAtStartOf(run) : std::vector<std::string>();
    const std::string caller = !record.firstUid.empty() ? record.firstUid : run.link ? run.link->pUid : "";
    const runs::RunPtr before = caller.empty() ? nullptr : runs_.Reader().Load(record.project, caller);
    return before ? FilesOf(*before) : std::vector<std::string>();
}

// A proven message decides first. Where the sender is only claimed, OriginBehind gives nothing and
// ConversationOf a key made of the run's uid, so the agent gets a folder apart from that of the
// person named.
std::vector<std::filesystem::path> RunChats::FoldersOf(const runs::Run& run) {
    if (const auto origin = OriginBehind(run)) return ChatFoldersOf(origin->platform.key, origin->message);
    const auto key = ConversationOf(run);
    return {key ? agents::ChatFolder(key->platform, key->person)
                : workspace::RunFiles::FolderOfAgents(run.FirstCaller())};
}

// Compares with the message behind the run that started this one. If a stranger in chat A has an
// agent start a workflow as if from chat B, the conversations differ and the message is only
// claimed. A starter that can't be loaded, or has no proven message itself, proves nothing either.
// Platforms are compared by address, so each must exist as one object.
bool RunChats::IsClaimed(const runs::Run& run, const Origin& origin) const {
    const runs::Execution& record = run.Record();
    if (!record.byStranger || record.pUid.empty()) return false;
    const runs::RunPtr caller = runs_.Reader().Load(record.project, record.pUid);
    const auto written = caller ? OriginBehind(*caller) : std::nullopt;
    return !written || &written->platform != &origin.platform ||
           chat::ConversationOf(written->message) != chat::ConversationOf(origin.message);
}

std::optional<RunChats::Origin> RunChats::OriginBehind(const runs::Run& run) const {
    // A claimed message ends the search: climbing on would hide that the run names a sender
    // without proof.
    if (auto origin = OriginOf(run)) return IsClaimed(run, *origin) ? std::nullopt : std::move(origin);
    const runs::Execution& record = run.Record();
    const std::string caller = !record.firstUid.empty() ? record.firstUid : run.link ? run.link->pUid : "";
    const runs::RunPtr before = caller.empty() ? nullptr : runs_.Reader().Load(record.project, caller);
    return before ? OriginBehind(*before) : std::nullopt;
}

// Triggers that belong to no bot platform get the data back unchanged.
std::string RunChats::WithRealSender(const std::string& project, const std::string& agents_run,
                                     std::string_view trigger, const std::string& data) const {
    const Platform* const platform = bots_.OfTrigger(trigger);
    if (!platform) return data;
    const runs::RunPtr run = runs_.Reader().Load(project, agents_run);
    const auto origin = run ? OriginBehind(*run) : std::nullopt;
    if (!origin || &origin->platform != platform)
        base::ThrowInvalid(
            fmt::format("this workflow begins with a message to a bot at {}, and the person who talks to "
                        "you has written none there",
                        platform->name));
    std::string text = data;
    if (data.starts_with('{')) {
        const auto message = json::To<json::Object>(json::Parse(data));
        // Only the words are taken from what the agent has passed; a sender or chat named there is
        // dropped.
        text = message.empty() ? "" : platform->Read(origin->message.chat.bot, message).Words();
    }
    const std::string& written = origin->message.data;
    // "Sum this up" thus becomes the text of the person's own message, while {} leaves that
    // message as he wrote it.
    return text.empty() ? written : json::Text(platform->WithText(json::To<json::Object>(json::Parse(written)), text));
}

std::optional<agents::ConversationKey> RunChats::ConversationOf(const runs::Run& run) {
    return ConversationOf(run, kMaxCallers);
}

// The order matters: the run's own message, the run that it repeats, its caller, the run named in
// pUid, and last an official account. The count of callers falls only at pUid; repetitions and
// calls pass it on as it is.
std::optional<agents::ConversationKey> RunChats::ConversationOf(const runs::Run& run, int callers) {
    if (const auto origin = OriginOf(run)) {
        // The run's own uid as the person gives it a conversation that no other run shares by the
        // sender's name.
        if (IsClaimed(run, *origin)) return agents::ConversationKey{.person = run.Uid(), .isDirect = false};
        return agents::ConversationKey{chat::ConversationOf(origin->message), std::string(origin->platform.key)};
    }
    const std::string& project = run.Record().project;
    // If the run that was repeated is gone, the steps below still get their turn.
    if (const std::string& first = run.Record().firstUid; !first.empty())
        if (const runs::RunPtr repeated = runs_.Reader().Load(project, first))
            return ConversationOf(*repeated, callers);
    if (run.link) {
        const runs::RunPtr caller = runs_.Reader().Load(project, run.link->pUid);
        // Without it nobody knows who has written: better to forget what he says than to tell it to somebody else.
        if (!caller) return agents::ConversationKey{.person = run.link->pUid, .isDirect = false};
        auto key = ConversationOf(*caller, callers);
        // Only the first call below the chat changes the key. If A has the message, calls B, and B
        // calls C, then B gets A's person with a changed platform and isDirect false, and C takes
        // over B's key untouched.
        if (!key || !key->isDirect) return key;
        if (const auto origin = OriginOf(*caller))
            key->platform = PlaceBehind(origin->platform.key, origin->message.chat.bot);
        key->isDirect = false;
        return key;
    }
    // Agents and requests name their run in a header. Anybody can send one, so it opens no conversation: where a chat
    // may be behind it, each run begins anew.
    if (const std::string& source = run.Record().pUid; !source.empty()) {
        // At zero the caller isn't loaded, which ends a long or circular chain. As with a caller
        // that is gone, agentDepth then decides alone.
        const runs::RunPtr caller = callers > 0 ? runs_.Reader().Load(project, source) : nullptr;
        if (caller ? ConversationOf(*caller, callers - 1).has_value() : run.Record().agentDepth > 0)
            return agents::ConversationKey{.person = run.Uid(), .isDirect = false};
    }
    // Without such a message either, no chat is known to be behind the run, and the result is
    // nullopt.
    const auto message = OfficialMessageOf(run);
    if (!message) return std::nullopt;
    return agents::ConversationKey{message->fromUserName, "weixin-official-account"};
}

std::optional<WeiXinOfficialAccountMsg> RunChats::OfficialMessageOf(const runs::Run& run) const {
    return databases_.OfProject(run.Record().project).Read([&](storage::Connection& connection) {
        return connection.Find<WeiXinOfficialAccountMsg>("where execution_uid=?", run.Uid());
    });
}

}  // namespace chat
