#include "scripts/runner.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/crypto.h"
#include "base/error.h"
#include "base/files.h"

namespace scripts {
namespace {

using Clock = std::chrono::steady_clock;

struct Tool {
    std::vector<std::string> command;
    const char* extension;
    const char* package;       // Debian's
    bool tellsStatus = false;  // its failures end with the exit status
    bool takesParams = true;
};

const Tool& ToolOf(Language language) {
    static const Tool python{.command = {"python3"}, .extension = ".py", .package = "python3", .tellsStatus = true};
    static const Tool javascript{.command = {"node"}, .extension = ".js", .package = "nodejs"};
    static const Tool php{.command = {"php"}, .extension = ".php", .package = "php-cli", .tellsStatus = true};
    static const Tool shell{.command = {"sh"}, .extension = ".sh", .package = "dash"};
    static const Tool go{.command = {"go", "run"}, .extension = ".go", .package = "golang-go", .takesParams = false};
    static const Tool go_vm{.command = {"yaegi", "run"}, .extension = ".go", .package = "yaegi", .takesParams = false};
    switch (language) {
        case Language::Python: return python;
        case Language::JavaScript: return javascript;
        case Language::Php: return php;
        case Language::Shell: return shell;
        case Language::Go: return go;
        case Language::GoVm: return FindProgram("yaegi") || !FindProgram("go") ? go_vm : go;
    }
    return shell;
}

// Names come from documents, and end up in paths.
std::string Harmless(std::string name) {
    std::ranges::replace_if(
        name, [](unsigned char c) { return !std::isalnum(c) && c != '-' && c != '_' && c != '#'; }, '_');
    return name.substr(0, 150);
}

// Holds code or a parameter, both of which may hold secrets, for one run.
class TemporaryFile {
public:
    TemporaryFile(const std::filesystem::path& folder, const std::string& name, const char* extension,
                  std::string_view content, std::optional<std::uint32_t> owner)
        : path_(folder / (Harmless(name) + "#" + base::RandomHex(8) + extension)) {
        const File file(::open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        bool written = file.Number() >= 0 && (!owner || ::fchown(file.Number(), *owner, *owner) == 0);
        while (written && !content.empty()) {
            const ssize_t count = ::write(file.Number(), content.data(), content.size());
            if (count < 0 && errno == EINTR) continue;
            written = count >= 0;
            if (written) content.remove_prefix(static_cast<std::size_t>(count));
        }
        if (written) return;
        const int reason = errno;
        ::unlink(path_.c_str());
        throw base::Error(base::codes::kInternal,
                          fmt::format("can't write the script file {}: {}", path_.string(), std::strerror(reason)));
    }
    TemporaryFile(TemporaryFile&& other) noexcept : path_(std::exchange(other.path_, {})) {}
    ~TemporaryFile() {
        if (!path_.empty()) ::unlink(path_.c_str());
    }

    std::string Path() const { return path_.string(); }

private:
    std::filesystem::path path_;
};

// Another user needs a way to the script's file.
void CheckWayTo(const std::filesystem::path& folder) {
    for (std::filesystem::path part = folder; part != part.root_path(); part = part.parent_path()) {
        struct stat status {};
        if (::stat(part.c_str(), &status) == 0 && (status.st_mode & S_IXOTH) == 0)
            throw base::Error(base::codes::kInternal,
                              fmt::format("EnableScriptUser is on, but scripts of other users can't pass through {}: "
                                          "allow it with chmod o+x",
                                          part.string()));
    }
}

}  // namespace

Runner::Runner(storage::Databases& databases, const config::CmdFlag& flag, std::filesystem::path folder)
    : flag_(flag),
      folder_(std::filesystem::absolute(folder)),
      identities_(databases, folder_ / "space"),
      processes_(flag.maxScriptMemory << 20, folder_),
      interpreters_(processes_, flag.maxScriptMemory << 20) {}

std::optional<std::uint32_t> Runner::UserOf(const std::string& project) {
    // Whoever asked for containers must not get less.
    if (flag_.enableDocker)
        throw base::Error(base::codes::kInternal, "scripts can't run in containers yet: switch EnableDocker off");
    if (!flag_.enableScriptUser) return std::nullopt;
    if (::geteuid() != 0)
        throw base::Error(base::codes::kInternal, "EnableScriptUser is on, but only a server of root may switch users");
    CheckWayTo(folder_ / "space");
    return identities_.GetLinuxUserId(project);
}

std::string Runner::Run(const Script& script, const std::stop_token& stop) {
    const auto deadline = Clock::now() + script.limit;
    const Tool& tool = ToolOf(script.language);
    if (!FindProgram(tool.command[0]))
        throw base::Error(base::codes::kInternal, fmt::format("{} is not installed on the server: install the Debian "
                                                              "package {}",
                                                              tool.command[0], tool.package));
    const auto user = UserOf(script.project);
    const std::filesystem::path folder = user ? identities_.FolderOf(*user) : folder_;

    std::vector<TemporaryFile> files;
    const auto write = [&](const char* extension, std::string_view content) {
        return files.emplace_back(folder, script.name, extension, content, user).Path();
    };
    Command command{.arguments = tool.command, .folder = user ? folder.string() : "", .user = user};
    if (script.file.empty()) command.arguments.push_back(write(tool.extension, script.code));
    // The stored file belongs to the server.
    else if (user) command.arguments.push_back(write(tool.extension, base::ReadFile(script.file).value_or("")));
    else command.arguments.push_back(script.file);
    if (tool.takesParams)
        for (const std::string& param : script.params)
            command.arguments.push_back(script.paramsAsFiles ? write(".txt", param) : param);

    const Ended ended = processes_.Run(command, deadline, stop);
    const auto fail = [](std::string text) { throw base::Error(base::codes::kInternal, std::move(text)); };
    switch (ended.why) {
        case Ended::Why::Stopped: fail(std::string(kCanceled)); break;
        case Ended::Why::TimedOut: fail(std::string(kTimeout)); break;
        case Ended::Why::Excess: fail(ended.excess); break;
        case Ended::Why::Exited:
            if (ended.status == 0) break;
            // A script that was killed, or fails without a word, would otherwise leave its author without one.
            fail(tool.tellsStatus || ended.errors.empty() ? ended.errors + ended.Failure() : ended.errors);
    }
    return ended.output;
}

Evaluated Runner::Evaluate(Embedded language, Job job, std::chrono::seconds limit, const std::string& project,
                           const std::stop_token& stop) {
    const auto deadline = Clock::now() + limit;
    if (language == Embedded::Lua && !job.isCondition)
        if (const auto user = UserOf(project)) job.user = *user;
    return interpreters_.Run(language, std::move(job), deadline, stop);
}

bool Runner::IsInstalled(Language language) { return FindProgram(ToolOf(language).command[0]).has_value(); }

}  // namespace scripts
