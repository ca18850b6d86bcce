#pragma once

#include <string>
#include <vector>

#include "agents/hosts/web_chat_config.h"

namespace config {
struct CmdFlag;
}
namespace workflows {
class McpServers;
}

namespace agents {

class ExternalMcpFiles;

// What the system prompt says of the MCP servers that an agent may use.
class McpPrompts {
public:
    McpPrompts(const config::CmdFlag& settings, workflows::McpServers& workflows, ExternalMcpFiles& external)
        : settings_(settings), workflows_(workflows), external_(external) {}

    // The contents of two sections, "" where there is none.
    struct Sections {
        std::string servers;
        std::string external;
    };
    // Drops the tool that calls them where the card has chosen none.
    Sections PrepareMCPPrompt(const WebChatConfig& config, std::vector<std::string>& tools);
    // How to change the file of external servers; "" for an agent that may not.
    std::string ConfigSection(const WebChatConfig& config) const;

private:
    // Addresses often hold a token. Whoever may only read the project gets ids in their place.
    std::string GetMCPServersPrompt(const WebChatConfig& config);
    std::string GetExternalMCPPrompt(const WebChatConfig& config);

    const config::CmdFlag& settings_;
    workflows::McpServers& workflows_;
    ExternalMcpFiles& external_;
};

}  // namespace agents
