#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace agents {

// What the tools of a run reach. Its host decides it once, when the run begins (ContextFor in hosts/host_services.h).
// Tools ask nothing else, and refuse the rest in words that a model understands.
class Reach {
public:
    // Whole paths without links, which are compared as they stand: whoever works there may put links in their place.
    std::string workDir;                             // all files that tools may change lie in it; "": anywhere
    std::vector<std::string> readDirs;               // a skill may be a single file
    std::string sharedDir;                           // one of these: where a file is read that `workDir` doesn't have
    std::filesystem::path projectDir;                // what paths mean that begin with "space/" and the project
    std::vector<std::filesystem::path> closedFiles;  // that lie in these, but are not for tools
    bool mayWrite = true;        // in the project; else what it runs may change nothing outside `workDir`
    bool staysInFolder = false;  // what it runs reaches no other files of the project

    // Of these, nothing stands for all that the project has, and addresses elsewhere.
    std::optional<std::vector<std::int64_t>> workflows;  // to be run by their ids
    std::optional<std::vector<std::int64_t>> knowledges;
    struct McpTools {
        std::vector<std::int64_t> ofWorkflows;
        std::vector<std::string> servers;  // elsewhere, by their ids, with all tools that agents may use
    };
    std::optional<McpTools> mcp;

    // The path without links that a tool may write or read, for the one that the model has named. Throws Error for one
    // outside. Open exactly what it returns. What a chat's agent writes hides the file of that name that all chats
    // read.
    std::filesystem::path CheckPath(const std::string& path) const;
    std::filesystem::path CheckReadPath(const std::string& path) const;
    std::filesystem::path CheckSendPath(const std::string& path) const;  // for the person who talks to the agent
    // These throw Error for what isn't among them.
    void CheckWorkflow(std::int64_t id) const;
    void CheckKnowledge(std::int64_t id) const;

private:
    std::filesystem::path Find(const std::string& path, const std::vector<std::string>& more) const;
    std::filesystem::path Check(const std::string& path, const std::string& start,
                                const std::vector<std::string>& more) const;
};

}  // namespace agents
