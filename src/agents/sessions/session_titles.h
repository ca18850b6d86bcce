#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "agents/places/asker.h"

namespace ai {
class Completions;
}

namespace agents {

class AgentMessages;
class AgentSessions;

// Names new sessions after what people want in them.
class SessionTitles {
public:
    SessionTitles(AgentSessions& sessions, AgentMessages& messages, ai::Completions& completions)
        : sessions_(sessions), messages_(messages), completions_(completions) {}

    // Asks the project's model for a title by what the person has said first and this answer. Blocks until `stop` is
    // requested, and never throws Error.
    void NameSession(const Asker& asker, std::string_view answer, const std::stop_token& stop);

private:
    std::string FirstMessage(const std::string& session);

    AgentSessions& sessions_;
    AgentMessages& messages_;
    ai::Completions& completions_;
};

// What a model has written, without label, quotes and the like; it may be empty.
std::string CleanSessionTitle(std::string_view text);

}  // namespace agents
