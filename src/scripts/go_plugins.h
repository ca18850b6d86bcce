#pragma once

#include <atomic>
#include <chrono>
#include <filesystem>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace state {
class Locks;
}

namespace scripts {

class Runner;
struct Command;

// What a Go function of a user has returned, and what it has printed.
struct GoPluginResult {
    std::string output;
    std::string error;  // "": none
    std::string log;
};
BOOST_DESCRIBE_STRUCT(GoPluginResult, (), (output, error, log))

// Calls Go functions of users: `func Run(params []string) (string, error)`. Their code is compiled once into a program,
// which the project keeps under the code's digest and which starts anew for each call.
class GoPlugins {
public:
    GoPlugins(Runner& runner, state::Locks& locks) : runner_(runner), locks_(locks) {}

    // Both block. They throw Error with the compiler's messages, or with what the program has printed before it failed.
    // Compiles the code unless the project has its program.
    void RegisterOrUpdateGoPlugin(const std::string& project, const std::string& code, const std::stop_token& stop);
    // Compiles the code if need be, which doesn't count towards `limit`.
    GoPluginResult Run(const std::string& project, const std::string& code, const std::vector<std::string>& params,
                       std::chrono::seconds limit, const std::stop_token& stop);

    // Whether this server has called a plug-in with success.
    bool GoPluginEnv() const { return works_; }

private:
    std::filesystem::path Build(const std::string& project, const std::string& code, const std::stop_token& stop);
    void Compile(Command command, const std::string& code, const std::filesystem::path& program,
                 const std::stop_token& stop);

    Runner& runner_;
    state::Locks& locks_;
    std::atomic<bool> works_ = false;
};

}  // namespace scripts
