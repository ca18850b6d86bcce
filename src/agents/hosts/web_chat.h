#pragma once

#include <string>

#include "agents/hosts/transcript.h"
#include "agents/hosts/web_chat_config.h"
#include "agents/sessions/session_runs.h"

namespace ai {
class Completions;
}

namespace agents {

class AgentMessages;
class WebProfiles;
class WorkPlaces;

// Agents at work in the sessions of people.
class WebChats {
public:
    struct Services {
        const Tools& tools;
        AgentMessages& messages;
        SessionRuns& runs;
        WebProfiles& profiles;
        const WorkPlaces& places;
        ai::Completions& completions;
    };
    explicit WebChats(const Services& services) : services_(services) {}

    // One turn of a person: the agent answers `message`. Waits while another run holds the session. What happens is
    // told to `callback`, if there is one, and stored either way. Throws Error when the model gives no answer.
    void RunWebChat(const std::string& message, const WebStreamCallback& callback, const WebChatConfig& config);

private:
    const Services services_;
};

}  // namespace agents
