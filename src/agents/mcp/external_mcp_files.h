#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agents/mcp/external_servers.h"
#include "base/files/paths.h"
#include "state/broadcast.h"

namespace workspace {
class ProjectFiles;
}

namespace agents {

// A server as people see it.
struct ExternalMCPView {
    std::string id;
    std::string name;
    std::string url;
    std::string command;
    std::vector<std::string> args;
    std::string type;
    std::string category;
    bool enabled = false;
    std::string token;
    std::string status;  // "connected", "disconnected", or "unknown" when it was never tried
    std::int64_t toolCount = 0;
    std::int64_t enabledToolCount = 0;
    std::vector<MCPToolDef> tools;
    std::vector<std::string> enabledToolNames;
    bool allToolsEnabled = false;
    std::string error;  // what is wrong with its entry
    json::Object text;  // the same for pages

    static constexpr std::string_view kJsonOptional[] = {"error", "text"};
};
BOOST_DESCRIBE_STRUCT(ExternalMCPView, (),
                      (id, name, url, command, args, type, category, enabled, token, status, toolCount,
                       enabledToolCount, tools, enabledToolNames, allToolsEnabled, error, text))

// A server with the tools that agents may use.
struct ExternalMCPExposed {
    std::string id;
    std::string url;  // of a local one its name: how agents call it
    std::vector<MCPToolDef> tools;
};

// The two files in each project's folder that hold its external MCP servers: "mcp.json", which people and agents also
// edit by hand, and "mcp-probe-cache.json". One lock covers both, in all processes. Local servers end when no entry
// names them any more. All operations throw Error; a server that isn't there has the code kNotExist.
class ExternalMcpFiles {
public:
    // Each change of a project's servers is announced here, with the project.
    static constexpr const char* kChannel = "mcp_server_change";

    // The root holds a folder for each project.
    ExternalMcpFiles(const std::filesystem::path& external_mcp_space_root, const workspace::ProjectFiles& locks,
                     LocalMcpServers& local, state::Broadcast& broadcast)
        : root_(std::filesystem::absolute(external_mcp_space_root)),
          spaces_(root_),
          locks_(locks),
          local_(local),
          broadcast_(broadcast) {}

    std::filesystem::path ExternalMCPConfigPath(const std::string& project) const;

    std::vector<ExternalMCPView> ListExternalMCPFile(const std::string& project);  // by name
    std::string ReadExternalMCPConfig(const std::string& project);
    // The servers in such a text, by name, in the form in which a save may send them back.
    static json::Object ServersIn(std::string_view text);
    // Returns the ids of the servers that are new. Throws Error (kInvalidParams) that says what is wrong with the text,
    // but for entries that were wrong before.
    std::vector<std::string> SaveExternalMCPConfig(const std::string& project, std::string_view text);

    void DeleteExternalMCPFile(const std::string& project, const std::string& id);
    void ToggleExternalMCPFile(const std::string& project, const std::string& id, bool enabled);
    // Nothing: all tools, also those that the server gets later.
    void SetExternalMCPEnabledTools(const std::string& project, const std::string& id,
                                    std::optional<std::vector<std::string>> names);
    // Nothing when the server couldn't be reached: its former tools stay.
    void SaveExternalMCPProbe(const std::string& project, const std::string& id,
                              std::optional<std::vector<MCPToolDef>> tools);

    struct Found {
        McpServerConfig server;
        McpCacheEntry seen;
        std::optional<base::Failure> unusable = {};  // why nobody can call it

        bool Allows(std::string_view tool) const { return server.enabled && seen.Allows(tool); }
    };
    std::optional<Found> FindById(const std::string& project, const std::string& id);
    // By what agents call it: its id, its address, or the name of a local server that is enabled.
    std::optional<Found> FindByReference(const std::string& project, std::string_view reference);
    // Those that are enabled and have tools for agents, by name.
    std::vector<ExternalMCPExposed> LoadExposedExternalMCPs(const std::string& project);

private:
    struct Files {
        json::Object document;
        McpEntries servers;
        McpCache cache;

        // Throws Error when there is none.
        const std::string& NameOf(const std::string& id) const;
    };
    Files Read(const std::string& project);
    Files ReadLocked(const std::string& project);
    // What a save replaces, while nobody else changes it.
    Files ReadReplaced(const std::string& project) const;
    // Changes the files while nobody else does.
    void Change(const std::string& project, const std::function<void(Files&)>& change);
    void WriteDocument(const std::string& project, const json::Object& document) const;
    void WriteCache(const std::string& project, const McpCache& cache) const;
    void Release(const std::string& project, const McpEntries& servers);

    const std::filesystem::path root_;
    const base::Folder spaces_;
    const workspace::ProjectFiles& locks_;
    LocalMcpServers& local_;
    state::Broadcast& broadcast_;
};

}  // namespace agents
