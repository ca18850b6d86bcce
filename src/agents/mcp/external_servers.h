#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agents/mcp/local_servers.h"
#include "agents/mcp/mcp_client.h"
#include "base/reason.h"

// The MCP servers that a project's people and agents have entered, as its two files describe them.
namespace agents {

inline constexpr std::string_view kStdio = "stdio";
inline constexpr std::string_view kStreamableHttp = "streamable_http";

bool IsWebAddress(std::string_view url);

// An entry of "mcp.json".
struct McpServerConfig {
    std::string id;
    std::string type;  // kStdio or kStreamableHttp
    std::string category;
    bool enabled = true;
    std::string url;
    std::string token;
    std::string command;
    std::vector<std::string> args;
    std::map<std::string, std::string> env;

    static constexpr std::string_view kJsonOptional[] = {"category", "url", "token", "command", "args", "env"};

    bool IsLocal() const { return type == kStdio; }
    StdioMCPSpec Spec() const { return {command, args, env}; }
};
BOOST_DESCRIBE_STRUCT(McpServerConfig, (), (id, type, category, enabled, url, token, command, args, env))

// Which tools agents may use, as people can also write it into the text of a server.
struct InlineSelection {
    std::optional<std::vector<std::string>> enabledTools;
    std::optional<bool> toolAllowlist;
};
BOOST_DESCRIBE_STRUCT(InlineSelection, (), (enabledTools, toolAllowlist))

// A server as far as its entry can be read.
struct McpEntry {
    McpServerConfig server;
    InlineSelection selection;
    std::optional<base::Failure> problem;  // what is wrong with the entry, or isn't supported
    bool isUsable = false;                 // also with a part that isn't supported
};

// What was last seen of a server, and which of its tools agents may use.
struct McpCacheEntry {
    std::string status;  // "connected" or "disconnected"; "": nobody has looked yet
    std::vector<MCPToolDef> tools;
    std::vector<std::string> enabledTools;
    bool toolAllowlist = false;  // only `enabledTools`, even if there are none

    bool AllowsAll() const { return enabledTools.empty() && !toolAllowlist; }
    bool Allows(std::string_view tool) const;
};
BOOST_DESCRIBE_STRUCT(McpCacheEntry, (), (status, tools, enabledTools, toolAllowlist))

using McpEntries = std::map<std::string, McpEntry>;     // by name
using McpCache = std::map<std::string, McpCacheEntry>;  // by id

// A document as people and agents write it. Throws Error for a text without "mcpServers"; its code is kInvalidParams,
// and its text says what is wrong.
json::Object ParseMcpDocument(std::string_view text);
// Gives each entry an id of its own. False when all had one.
bool AddMissingIds(json::Object& document);
// All its servers. Of two with the same address, only the first is usable.
McpEntries EntriesOf(const json::Object& document);
// What `document` says anew of a server that is in `before`, too, may leave out its id.
void KeepIds(json::Object& document, const json::Object& before);
// Throws Error for the first entry that is wrong. Those that are as they were `before` are nobody's mistake now.
void CheckChanges(const json::Object& document, const json::Object& before);

}  // namespace agents
