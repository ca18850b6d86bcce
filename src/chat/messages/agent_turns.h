#pragma once

#include <string>

#include "base/time.h"
#include "chat/messages/message_log.h"

namespace runs {
struct Execution;
}

namespace chat {

class AskedAgents;
class Platform;
struct Bot;

// An agent takes one question of a person at a time. What he writes meanwhile is the next one: its run waits at its
// trigger until the agent is free, and until then takes whatever else he writes.
class AgentTurns {
public:
    AgentTurns(MessageLog& log, AskedAgents& agents) : log_(log), agents_(agents) {}

    // The latest run in which an agent has yet to answer what the same person has asked before this message; "": none.
    std::string FindBusy(const std::string& project, const TelegramMsg& message);

    // The messages that have started a run, or the one that it repeats.
    std::vector<TelegramMsg> QuestionOf(const runs::Execution& run);
    // When the run's trigger has to look again whether the question is complete and the agent free; {}: both are so,
    // and nothing joins the question any more.
    base::Time NextLook(const Platform& platform, const Bot& bot, const runs::Execution& run);

private:
    MessageLog& log_;
    AskedAgents& agents_;
};

}  // namespace chat
