#pragma once

#include <chrono>
#include <filesystem>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "config/settings.h"
#include "scripts/identities.h"
#include "scripts/interpreters.h"
#include "scripts/processes.h"

namespace scripts {

enum class Language {
    Python,
    JavaScript,
    Php,
    Shell,
    Go,
    GoVm,  // interpreted, which starts faster than the compiler
};

// A script that runs as a program of its own.
struct Script {
    Language language = Language::Python;
    std::string code;
    // A stored file that runs in place of the code, as it lies there.
    std::string file;
    std::vector<std::string> params;
    bool paramsAsFiles = false;  // each goes into a file, and the script gets the paths
    std::chrono::seconds limit{60};
    std::string project;
    std::string name;  // the files' names begin with it
};

// Runs people's code: as a program of its own, or in one of the embedded interpreters. Everything that it can't leave,
// from its rights to its time, is settled here.
class Runner {
public:
    static constexpr std::string_view kCanceled = "execute command Canceled";
    static constexpr std::string_view kTimeout = "execute command timeout";

    // `folder` is where the scripts' files go.
    Runner(storage::Databases& databases, const config::CmdFlag& flag, std::filesystem::path folder);

    // What the script has printed. Blocks until it has ended; throws Error with what it said about its failure.
    std::string Run(const Script& script, const std::stop_token& stop);
    // A short script without a program of its own. An interruption is told in `why`, a failure in `returned`.
    Evaluated Evaluate(Embedded language, Job job, std::chrono::seconds limit, const std::string& project,
                       const std::stop_token& stop);

    // For the end of the server, which doesn't wait for scripts.
    void StopAll() { processes_.StopAll(); }

    // Whether the language's program is installed.
    static bool IsInstalled(Language language);

private:
    std::optional<std::uint32_t> UserOf(const std::string& project);

    const config::CmdFlag& flag_;
    const std::filesystem::path folder_;
    Identities identities_;
    Processes processes_;
    Interpreters interpreters_;
};

}  // namespace scripts
