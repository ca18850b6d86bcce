#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "agents/places/asker.h"

namespace ai {
class Completions;
}

namespace agents {

class AgentSessions;

// Names new sessions after what people want in them.
class SessionTitles {
public:
    SessionTitles(AgentSessions& sessions, ai::Completions& completions)
        : sessions_(sessions), completions_(completions) {}

    // Asks the project's model for a title, which takes the place of the first one unless a person was faster. Blocks
    // until `stop` is requested, and never throws Error.
    void NameSession(const Asker& asker, const std::string& first_title, std::string_view message,
                     std::string_view answer, const std::stop_token& stop);

private:
    AgentSessions& sessions_;
    ai::Completions& completions_;
};

// What a model has written, without label, quotes and the like; it may be empty.
std::string CleanSessionTitle(std::string_view text);

}  // namespace agents
