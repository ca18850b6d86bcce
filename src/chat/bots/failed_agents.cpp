/*
 * Turns a failure into a short notice in the chat that has started the run. Both observer calls
 * end in Tell, and the platform decides which of them counts: with commands it is the failed node,
 * without them the end of the whole run.
 */
#include "chat/bots/failed_agents.h"

#include "agents/hosts/bot_chat.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/message_flow.h"
#include "chat/bots/platform.h"
#include "chat/bots/run_chats.h"

namespace chat {

void FailedAgents::NodeRan(runs::Run& run, const runs::Instance& instance) {
    const workflows::NodeType& type = *run.NodeOf(instance).type;
    if (instance.status == runs::Status::Error && type.pool == "agents" && type.converses) Tell(run, instance, false);
}

void FailedAgents::Closed(runs::Run& run) {
    // A copy, as it is used after the lock is released. Of several failures the last in the list
    // stays.
    std::optional<runs::Instance> failed;
    {
        const std::lock_guard lock(run.mutex);
        if (run.status != runs::Status::Error) return;
        for (const runs::Instance& each : run.Instances())
            if (each.status == runs::Status::Error && run.NodeOf(each).type->converses) failed = each;
    }
    if (failed) Tell(run, *failed, true);
}

void FailedAgents::Tell(const runs::Run& run, const runs::Instance& failed, bool by_workflow) {
    const auto origin = chats_.OriginOf(run);
    // Equal flags mean that the other call is in charge, so one failure isn't told by both.
    if (!origin || origin->platform.HasCommands() == by_workflow) return;
    const bool was_cut_off = failed.reason && failed.reason->code == "restart";
    flow_.Answer(
        origin->message.chat.bot, "tell of an agent's failure",
        [talk = std::shared_ptr(origin->platform.Talk(origin->message, run)),
         text = texts_(was_cut_off ? "notice_agent_interrupted" : "notice_agent_failed")] { talk->Answer(text); });
}

}  // namespace chat
