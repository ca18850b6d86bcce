#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "agents/hosts/web_chat_config.h"

namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace workflows {
class McpServers;
}

namespace agents {

class ExternalMcpFiles;

// What the system prompt says of the MCP servers that an agent may use.
class McpPrompts {
public:
    McpPrompts(const config::CmdFlag& settings, const config::Catalogues& catalogues, workflows::McpServers& workflows,
               ExternalMcpFiles& external)
        : settings_(settings), catalogues_(catalogues), workflows_(workflows), external_(external) {}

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

    // Names of pages and fields, as the person sees them.
    std::string Quoted(const WebChatConfig& config, std::string_view key) const;
    std::string PageOfServers(const WebChatConfig& config) const;

    const config::CmdFlag& settings_;
    const config::Catalogues& catalogues_;
    workflows::McpServers& workflows_;
    ExternalMcpFiles& external_;
};

}  // namespace agents
