#pragma once

#include <string>

#include "agents/hosts/host_services.h"
#include "agents/transcripts/transcript.h"

namespace agents {

// Agents at work in the sessions of people.
class WebChats {
public:
    explicit WebChats(const HostServices& services) : services_(services) {}

    // One turn of a person: the agent answers `message`. Waits while another run holds the session. What happens is
    // told to `callback`, and stored either way. Without one nobody watches, so the agent can't ask back. Throws Error
    // when the model gives no answer.
    RunResult RunWebChat(const std::string& message, const WebStreamCallback& callback, const WebChatConfig& config);

private:
    const HostServices& services_;
};

}  // namespace agents
