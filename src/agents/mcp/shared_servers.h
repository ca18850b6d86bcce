#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "agents/mcp/local_servers.h"
#include "state/asks.h"
#include "state/locks.h"

namespace agents {

struct LocalMcpRequest;

// The local MCP servers of all processes. What such a server remembers must be there for the next request, whichever
// process gets that. So one process runs the program, for as long as it holds a named lock, and the others ask it.
class SharedMcpServers {
public:
    SharedMcpServers(LocalMcpServers& local, state::Locks& locks, state::Asks& asks);

    // Both throw Error.
    std::vector<MCPToolDef> ListTools(const McpUser& user, const StdioMCPSpec& spec, std::chrono::milliseconds time);
    // `arguments` is an object.
    std::string CallTool(const McpUser& user, const StdioMCPSpec& spec, const std::string& tool, json::Value arguments,
                         const LocalMcpServers::Limits& limits);

private:
    std::string Do(LocalMcpRequest request, const LocalMcpServers::Limits& limits);
    std::string DoHere(const LocalMcpRequest& request, const LocalMcpServers::Limits& limits, state::LockHandle hold);
    std::string DoThere(const LocalMcpRequest& request, const LocalMcpServers::Limits& limits);
    std::string DoForOther(const std::string& body);
    // The lock of a server that this process runs, or may run from now on. Null when another one does.
    state::LockHandle Claim(const std::string& lock);
    state::LockHandle Held(const std::string& lock);
    void Cancel(const std::string& id);

    LocalMcpServers& local_;
    state::Locks& locks_;
    state::Asks& asks_;
    std::mutex mutex_;
    std::map<std::string, std::weak_ptr<const state::IDistributedLock>> holds_;  // by name; the servers keep them
    std::map<std::string, std::stop_source> asked_;                              // what others wait for, by its id
    state::Subscription serving_;
    state::Subscription canceling_;
};

}  // namespace agents
