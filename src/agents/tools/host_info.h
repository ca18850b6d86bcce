#pragma once

#include <filesystem>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace scripts {
class Runner;
}

namespace agents {

// The machine on which agents run their commands.
struct SystemInfo {
    std::string os;
    std::string architecture;
    std::string shell;
    std::string shellPath;
    std::string username;
    std::string homeDir;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(SystemInfo, (), (os, architecture, shell, shellPath, username, homeDir))

// Throws Error when the server's user is unknown to the system.
SystemInfo GetSystemInfo();

struct ScriptRuntimeInfo {
    std::string language;
    bool available = false;
    std::string version;
    std::string path;
};
BOOST_DESCRIBE_STRUCT(ScriptRuntimeInfo, (), (language, available, version, path))

// The programs that run scripts here.
class ScriptRuntimes {
public:
    explicit ScriptRuntimes(scripts::Runner& runner) : runner_(runner) {}

    // Each program is asked for its version once, and again when its file has changed.
    std::vector<ScriptRuntimeInfo> DetectScriptRuntimes();

private:
    std::string VersionOf(const std::string& program);

    struct Known {
        std::filesystem::file_time_type changed;
        std::string version;
    };

    scripts::Runner& runner_;
    std::mutex mutex_;
    std::map<std::string, Known> versions_;  // by path
};

}  // namespace agents
