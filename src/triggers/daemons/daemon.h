#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "scripts/runner.h"
#include "storage/record.h"
#include "workflows/document/document.h"
#include "workflows/workflow.h"

namespace triggers {

// Each wanted copy of the script that a daemon workflow keeps running. A row stands for one script: new code gets new
// rows.
struct Daemon {
    std::int64_t id = 0;
    std::int64_t workflowId = 0;
    std::string name;       // the workflow's when the row was made
    std::string pid;        // "" while no process runs
    std::string filename;   // of the process's script
    std::string executeIp;  // "" once the script has ended by itself, and in a cluster: nobody starts it
    std::string error;      // with which the latest process failed
    std::string output;     // its last lines
    base::Time lastHeartbeatTime;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(Daemon, (),
                      (id, workflowId, name, pid, filename, executeIp, error, output, lastHeartbeatTime, createAt,
                       updateAt))

inline constexpr std::string_view kDaemonNode = "daemon";
// Each copy is a process that stays, so a slip of the keyboard must not start a million.
inline constexpr std::int64_t kMaxDaemonProcesses = 100;

// What the node of that kind says; nothing when the document has none.
struct DaemonConfig {
    std::int64_t processCount = 0;
    std::string language;
    std::string code;

    bool HasScriptOf(const DaemonConfig& other) const { return language == other.language && code == other.code; }
};
std::optional<DaemonConfig> GetDaemonConfig(const workflows::WorkflowData& document);

// By the names under which the node's settings know them; nothing for one that can't run as a daemon.
std::optional<scripts::Language> DaemonLanguage(std::string_view name);

}  // namespace triggers
