#pragma once

#include "agents/hosts/web_chat_config.h"
#include "agents/loop/profile.h"
#include "agents/places/work_places.h"

namespace accounts {
class Languages;
}
namespace ai {
class KnowledgeBases;
}

namespace agents {

class McpPrompts;
class ScriptRuntimes;

// Tells a model of the agents that it can call.
Section SubAgentSection();

// What a card means for the loop: its tools, and what the system prompt says of them and of where the agent works.
class WebProfiles {
public:
    struct Services {
        const Tools& tools;
        accounts::Languages& languages;
        ai::KnowledgeBases& knowledge;
        ScriptRuntimes& runtimes;
        McpPrompts& mcp;
    };
    explicit WebProfiles(const Services& services) : services_(services) {}

    Profile BuildWebProfile(const WebChatConfig& config, const WorkPlace& place);
    // For a node that describes its agent itself. Such an agent may end the conversation, and knows nothing of
    // the web chat.
    Profile BuildNodeProfile(const WebChatConfig& config, const WorkPlace& place);

private:
    Env EnvironmentOf(const WebChatConfig& config, const WorkPlace& place);
    std::string UserContext(const WebChatConfig& config);
    // Drops the tool that searches them where the card has none.
    std::string KnowledgeSection(const WebChatConfig& config, std::vector<std::string>& tools);

    const Services services_;
};

}  // namespace agents
