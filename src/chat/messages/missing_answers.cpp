#include "chat/messages/missing_answers.h"

#include "agents/hosts/bot_chat.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "chat/bots/answer_queue.h"
#include "chat/bots/asked_agents.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/platform.h"
#include "chat/messages/awaited_replies.h"
#include "chat/messages/late_notices.h"
#include "chat/messages/run_chats.h"

namespace chat {
namespace {

bool FailedFor(const runs::Instance& instance, std::string_view code) {
    return instance.status == runs::Status::Error && instance.reason && instance.reason->code == code;
}

std::string_view NoticeOf(const runs::Run& run, const runs::Instance& failed) {
    if (!run.NodeOf(failed).type->converses) return "notice_run_failed";
    return FailedFor(failed, "restart") ? "notice_agent_interrupted" : "notice_agent_failed";
}

// Whether a model was asked and has given no word, perhaps because it has only reasoned.
bool WasSilent(const runs::Run& run, const runs::Instance& instance) {
    if (FailedFor(instance, "model_silent")) return true;
    if (instance.status != runs::Status::Done || !run.NodeOf(instance).type->converses) return false;
    const json::Object* const output = instance.output ? instance.output->if_object() : nullptr;
    const json::Value* const content = output ? output->if_contains("content") : nullptr;
    return content && content->is_string() && base::Trim(content->get_string()).empty();
}

// An agent that talks in the chat itself owes an answer also where the workflow goes on without it. One whose answer
// was cut off has said there what it had.
bool OwesAnswer(const runs::Run& run, const runs::Instance& instance) {
    const workflows::NodeType& type = *run.NodeOf(instance).type;
    return instance.status == runs::Status::Error && type.pool == "agents" && type.converses &&
           !FailedFor(instance, "model_length");
}

// Whether other nodes follow on the failure, which may answer. The caller has locked the run.
bool IsHandled(const runs::Run& run, const runs::Instance& failed) {
    return run.error != failed.error || run.Definition().ErrorTrigger() != workflows::Definition::kUnknown;
}

// What an agent has yet to say in the chat: the node's record of it.
std::optional<json::Object> UnsentOf(const runs::Run& run) {
    const std::lock_guard lock(run.mutex);
    for (const runs::Instance& each : run.Instances()) {
        const json::Object* const output = each.output ? each.output->if_object() : nullptr;
        const json::Value* const unsent = output ? output->if_contains(RunChats::kUnsent) : nullptr;
        if (unsent && !runs::IsFinal(each.status)) return unsent->get_object();
    }
    return std::nullopt;
}

}  // namespace

void MissingAnswers::NodeRan(runs::Run& run, const runs::Instance& instance) {
    if (!OwesAnswer(run, instance)) return;
    {
        const std::lock_guard lock(run.mutex);
        if (IsHandled(run, instance)) return;
    }
    const auto origin = chats_.OriginOf(run);
    if (origin && origin->platform.HasCommands()) Tell(run, NoticeOf(run, instance));
}

void MissingAnswers::Closed(runs::Run& run) {
    if (run.IsTest()) return;  // its author sees what happens
    if (WasCutOff(run) && !chats_.HasAnswered(run)) return Tell(run, "notice_agent_interrupted");
    bool has_failed = false;  // for another reason than a model's silence
    bool was_silent = false;
    std::string_view notice = "notice_run_failed";
    {
        const std::lock_guard lock(run.mutex);
        if (run.status != runs::Status::Error && run.status != runs::Status::Done) return;
        const bool run_failed = run.status == runs::Status::Error;
        for (const runs::Instance& each : run.Instances()) {
            const bool is_silent = WasSilent(run, each);
            was_silent = was_silent || is_silent;
            if (each.status != runs::Status::Error) continue;
            notice = NoticeOf(run, each);
            has_failed = has_failed || OwesAnswer(run, each) || (run_failed && !is_silent);
        }
        has_failed = has_failed || (run_failed && !was_silent);
    }
    if (!has_failed && !was_silent) return;
    const auto origin = chats_.OriginOf(run);
    if (!origin) return;
    const ChatMessage& message = origin->message;
    // Behind a sticker, or the news that somebody has joined a group or opened the chat, nobody waits.
    if (message.saysNothing) return;
    const std::string_view unasked =
        origin->platform.HasCommands() && was_silent ? RunChats::NoticeToNoWords(run, message) : "";
    // In groups, others may be meant, and a model may keep silent on purpose.
    if (message.chat.isGroup && (unasked.empty() ? !has_failed : !message.wantsAnswer)) return;
    if (!unasked.empty()) notice = unasked;
    else if (!has_failed) notice = "notice_agent_failed";
    if (!chats_.HasAnswered(run)) Tell(run, notice);
}

void MissingAnswers::TellBeforeEnd(const std::vector<runs::RunPtr>& open) {
    for (const runs::RunPtr& run : open) try {
            if (!run->IsFast() || run->IsTest() || run->link || chats_.HasAnswered(*run)) continue;
            const auto origin = chats_.OriginOf(*run);
            if (!origin || origin->message.saysNothing) continue;
            if (const auto unsent = UnsentOf(*run)) {
                const base::Time repeat_at(std::chrono::milliseconds(unsent->at("repeatAt").as_int64()));
                notices_.Add(origin->platform, origin->message, std::string(unsent->at("text").as_string()), repeat_at);
                continue;
            }
            const bool asks_agent = agents_.WereThinking(*run);
            notices_.Add(origin->platform, origin->message,
                         texts_(asks_agent ? "notice_agent_interrupted" : "notice_run_failed"));
        } catch (const base::Error& error) {
            base::log::Error("nobody is told that {} ends with the server: {}", run->Uid(), error.what());
        }
}

// Whether the run was stopped before its agent has answered. What it has called tells nothing of its own, and who has
// turned away from its question waits for no answer.
bool MissingAnswers::WasCutOff(const runs::Run& run) {
    {
        const std::lock_guard lock(run.mutex);
        if (run.status != runs::Status::Stop || run.error == AwaitedReplies::kTurnedAway || run.link) return false;
    }
    return agents_.WereThinking(run);
}

void MissingAnswers::Tell(const runs::Run& run, std::string_view key) {
    const auto origin = chats_.OriginOf(run);
    if (!origin) return;
    chats_.NoteAnswer(run, origin->message.chat.id);
    answers_.Answer(
        origin->message.chat.bot, "tell that no answer comes",
        [this, origin = *origin, text = texts_(key)] { notices_.Tell(origin.platform, origin.message, text); });
}

}  // namespace chat
