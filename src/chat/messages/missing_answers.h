#pragma once

#include <string_view>
#include <vector>

#include "runs/live/observer.h"
#include "runs/live/run.h"

namespace chat {

class AnswerQueue;
class AskedAgents;
class ChatTexts;
class LateNotices;
class RunChats;

// Tells whoever has written to a bot that no answer comes: because an agent or the whole run has failed, or was cut off
// when the server was killed or somebody stopped the run. The reason, which may name inner addresses, is for the
// workflow's author, who finds it in the run.
class MissingAnswers final : public runs::Observer {
public:
    MissingAnswers(RunChats& chats, AskedAgents& agents, AnswerQueue& answers, LateNotices& notices,
                   const ChatTexts& texts)
        : chats_(chats), agents_(agents), answers_(answers), notices_(notices), texts_(texts) {}

    // Tells at once that an agent has failed, unless the workflow deals with that: then it may have another answer.
    void NodeRan(runs::Run& run, const runs::Instance& instance) override;
    // A failed run may have answered before, or have an answer for its failure. One that is done may have gone on
    // without its agent, or lack the words of a model, which it was to hand on.
    void Closed(runs::Run& run) override;
    // Of these open runs, those on "fast" end with the server. People hear so from the next one, or get the answer that
    // was on its way.
    void TellBeforeEnd(const std::vector<runs::RunPtr>& open);

private:
    bool WasCutOff(const runs::Run& run);
    void Tell(const runs::Run& run, std::string_view key);

    RunChats& chats_;
    AskedAgents& agents_;
    AnswerQueue& answers_;
    LateNotices& notices_;
    const ChatTexts& texts_;
};

}  // namespace chat
