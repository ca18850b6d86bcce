#pragma once

#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <tuple>
#include <vector>

#include "accounts/projects/members_at_work.h"
#include "agents/mcp/mcp_client.h"
#include "base/workers.h"
#include "state/locks.h"

namespace scripts {
struct Command;
class LineProcess;
class Runner;
}  // namespace scripts

namespace agents {

struct StdioMCPSpec {
    std::string command;
    std::vector<std::string> args;
    std::map<std::string, std::string> env;

    auto operator<=>(const StdioMCPSpec&) const = default;
};

// For whom a local server works.
struct McpUser {
    std::string project;
    std::string user = {};              // whose rights it has, if that person may not change the project; else ""
    std::filesystem::path folder = {};  // the only one of the project's that it may then change
    std::vector<std::filesystem::path> closedFiles = {};  // that it may not read

    auto operator<=>(const McpUser&) const = default;
};

// MCP servers that this one starts as programs and talks to over their standard input and output. They have the rights
// of the project's scripts. Each serves all requests that name the same program, one at a time, until nobody needs it,
// or somebody who has used it may not work there any more: it may still do what that person wanted.
class LocalMcpServers {
    using Clock = std::chrono::steady_clock;

public:
    LocalMcpServers(scripts::Runner& runner, accounts::MembersAtWork& members_at_work);
    ~LocalMcpServers();

    struct Limits {
        std::chrono::milliseconds time;  // with the start, and the wait for other requests
        std::stop_token stop = {};
        state::LockHandle hold = nullptr;  // kept as long as the server runs, which ends when the lock may be lost
        std::string asker = {};            // whose agent has it work; "": nobody's
    };
    using Work = std::function<void(McpConnection&)>;
    // Starts the server unless it runs. When it dies at work, a new one does all the work again, once. Throws Error.
    void Use(const McpUser& user, const StdioMCPSpec& spec, const Limits& limits, const Work& work);
    // The same with a process of its own, which ends with the work.
    void UseOnce(const McpUser& user, const StdioMCPSpec& spec, const Limits& limits, const Work& work);

    // Ends the project's servers that are none of `wanted`, and waits for that.
    void ReleaseUnusedStdioSessions(const std::string& project, const std::vector<StdioMCPSpec>& wanted);
    std::vector<std::string> Projects();  // that have some
    // Ends all, and starts no more.
    void CloseAllStdioSessions();

private:
    struct Key {
        McpUser user;
        StdioMCPSpec spec;
        std::int64_t once = 0;  // a number of its own; 0: for everybody

        auto operator<=>(const Key&) const = default;
    };
    struct Session {
        std::unique_ptr<scripts::LineProcess> process;
        std::int64_t lastId = 0;
        // Of all whose agents have used the process.
        std::map<std::string, std::shared_ptr<const accounts::MembersAtWork::Work>> works;
        bool isBusy = false;  // then only its user touches what stands above
        int waiting = 0;
        std::stop_source end;
        Clock::time_point lastUse;
        state::LockHandle hold;

        bool HasServedFormerMember() const;
    };
    using Sessions = std::map<Key, Session>;
    class Connection;

    void Use(const Key& key, const Limits& limits, const Work& work);
    Sessions::iterator Take(const Key& key, const Limits& limits, Clock::time_point deadline);
    void Return(Sessions::iterator session);
    scripts::Command CommandFor(const Key& key);
    // Waits until the servers have ended, and kills those that take too long.
    void End(const std::function<bool(const Key&, const Session&)>& chosen);
    void Tend();

    scripts::Runner& runner_;
    accounts::MembersAtWork& members_at_work_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    Sessions sessions_;
    std::int64_t last_once_ = 0;
    bool is_closed_ = false;
    std::optional<base::PeriodicTask> tending_;
};

}  // namespace agents
