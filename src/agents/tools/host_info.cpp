#include "agents/tools/host_info.h"

#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "base/error.h"
#include "base/values.h"
#include "scripts/processes/child.h"
#include "scripts/runner.h"

namespace agents {
namespace {

constexpr auto kRemembered = std::chrono::minutes(1);

std::string Architecture() {
    struct utsname system {};
    ::uname(&system);
    const std::string_view machine = system.machine;
    return machine == "x86_64" ? "amd64" : machine == "aarch64" ? "arm64" : std::string(machine);
}

std::filesystem::path Shell() {
    std::error_code missing;
    if (const char* const own = std::getenv("SHELL"); own && std::filesystem::exists(own, missing)) return own;
    for (const char* path : {"/bin/bash", "/bin/zsh", "/bin/sh"})
        if (std::filesystem::exists(path, missing)) return path;
    return "/bin/sh";
}

// "Python 3.11.2", "v20.11.1", "PHP 8.2.7 (cli) ...", "GNU bash, version 5.2.15(1)-release ..."
std::string NumberIn(std::string_view line) {
    const std::size_t begin = line.find_first_of("0123456789");
    if (begin == line.npos) return "available";
    line.remove_prefix(begin);
    return std::string(line.substr(0, line.find_first_of(" (-")));
}

}  // namespace

SystemInfo GetSystemInfo() {
    const passwd* const user = ::getpwuid(::geteuid());
    if (!user) base::ThrowInternal("获取用户信息失败: the server's user has no name");
    const std::filesystem::path shell = Shell();
    return {"linux", Architecture(), shell.stem(), shell, user->pw_name, user->pw_dir};
}

std::vector<ScriptRuntimeInfo> ScriptRuntimes::DetectScriptRuntimes() {
    const std::lock_guard lock(mutex_);
    const auto now = std::chrono::steady_clock::now();
    if (now < expires_) return found_;
    found_.clear();
    const std::pair<const char*, std::vector<const char*>> languages[] = {
        {"python3", {"python3", "python"}}, {"javascript", {"node"}}, {"php", {"php"}}, {"shell", {"bash", "sh"}}};
    for (const auto& [language, programs] : languages) {
        ScriptRuntimeInfo info{.language = language};
        for (const char* program : programs) {
            const auto path = scripts::FindProgram(program);
            if (!path) continue;
            info = {language, true, NumberIn(runner_.VersionOf(*path, "--version")), *path};
            break;
        }
        found_.push_back(std::move(info));
    }
    expires_ = now + kRemembered;
    return found_;
}

}  // namespace agents
