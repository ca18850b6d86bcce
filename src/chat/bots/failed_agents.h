#pragma once

#include "runs/live/observer.h"

namespace chat {

class ChatTexts;
class MessageFlow;
class RunChats;

// Tells whoever talks with an agent that it gives no answer: because it has failed, or was cut off when the server was
// killed. The reason, which may name inner addresses, is for the workflow's author, who finds it in the run.
class FailedAgents final : public runs::Observer {
public:
    FailedAgents(const RunChats& chats, MessageFlow& flow, const ChatTexts& texts)
        : chats_(chats), flow_(flow), texts_(texts) {}

    void NodeRan(runs::Run& run, const runs::Instance& instance) override;
    // Where the workflow answers by nodes of its own, it may have an answer for a failure, too.
    void Closed(runs::Run& run) override;

private:
    void Tell(const runs::Run& run, const runs::Instance& failed, bool by_workflow);

    const RunChats& chats_;
    MessageFlow& flow_;
    const ChatTexts& texts_;
};

}  // namespace chat
