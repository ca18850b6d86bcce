/*
 * Describes the machine and finds the programs that run scripts on it. GetSystemInfo asks the
 * system anew at each call. DetectScriptRuntimes takes the first program found for each language,
 * and gets its version through a cache by path that mutex_ guards.
 */
#include "agents/tools/host_info.h"

#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "base/error.h"
#include "base/text/values.h"
#include "scripts/processes/child.h"
#include "scripts/runner.h"

namespace agents {
namespace {

// Stands for a version without any digit, and also tells VersionOf not to remember the answer.
constexpr std::string_view kUnknownVersion = "available";

std::string Architecture() {
    struct utsname system {};
    ::uname(&system);
    const std::string_view machine = system.machine;
    // Other names stay as the system gives them, such as riscv64.
    return machine == "x86_64" ? "amd64" : machine == "aarch64" ? "arm64" : std::string(machine);
}

std::filesystem::path Shell() {
    std::error_code missing;
    // With an error code, a path that can't be examined counts as missing instead of throwing.
    if (const char* const own = std::getenv("SHELL"); own && std::filesystem::exists(own, missing)) return own;
    for (const char* path : {"/bin/bash", "/bin/zsh", "/bin/sh"})
        if (std::filesystem::exists(path, missing)) return path;
    return "/bin/sh";
}

// "Python 3.11.2", "v20.11.1", "PHP 8.2.7 (cli) ...", "GNU bash, version 5.2.15(1)-release ..."
std::string NumberIn(std::string_view line) {
    const std::size_t begin = line.find_first_of("0123456789");
    if (begin == line.npos) return std::string(kUnknownVersion);
    line.remove_prefix(begin);
    // "GNU bash, version 5.2.15(1)-release" begins at the 5 and is cut at the bracket: 5.2.15.
    // Without a blank, bracket or hyphen the rest is taken whole.
    return std::string(line.substr(0, line.find_first_of(" (-")));
}

}  // namespace

SystemInfo GetSystemInfo() {
    // The record belongs to the C library, and a later lookup may overwrite it; the result holds
    // copies of its texts.
    const passwd* const user = ::getpwuid(::geteuid());
    if (!user) base::ThrowInternal("获取用户信息失败: the server's user has no name");
    const std::filesystem::path shell = Shell();
    return {"linux", Architecture(), shell.stem(), shell, user->pw_name, user->pw_dir};
}

std::vector<ScriptRuntimeInfo> ScriptRuntimes::DetectScriptRuntimes() {
    std::vector<ScriptRuntimeInfo> found;
    // Programs stand in order of preference: python is tried only when python3 isn't found.
    const std::pair<const char*, std::vector<const char*>> languages[] = {
        {"python3", {"python3", "python"}}, {"javascript", {"node"}}, {"php", {"php"}}, {"shell", {"bash", "sh"}}};
    for (const auto& [language, programs] : languages) {
        // A language without a program is listed too, as not available.
        ScriptRuntimeInfo info{.language = language};
        for (const char* program : programs) {
            const auto path = runner_.FindProgram(program);
            if (!path) continue;
            info = {language, true, VersionOf(*path), *path};
            break;
        }
        found.push_back(std::move(info));
    }
    return found;
}

std::string ScriptRuntimes::VersionOf(const std::string& program) {
    std::error_code unreadable;
    const auto changed = std::filesystem::last_write_time(program, unreadable);
    // Held while the program runs, so two callers don't ask for the same version at once.
    const std::lock_guard lock(mutex_);
    if (const auto known = versions_.find(program); known != versions_.end() && known->second.changed == changed)
        return known->second.version;
    std::string version = NumberIn(runner_.VersionOf(program, "--version"));
    // An answer without a number isn't kept, so the next call asks again.
    if (version != kUnknownVersion) versions_[program] = {changed, version};
    return version;
}

}  // namespace agents
