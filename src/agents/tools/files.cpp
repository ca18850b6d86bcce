/*
 * Opens, reads and replaces files without following symbolic links, and runs a tool's work on one
 * file under a lock or with its outcome reported. Each open goes through openat2, and failures
 * stay in errno until a caller turns them into an Error or into "no such file". RunOnFile has the
 * context check the path first, so the work sees only the path that this check returned.
 */
#include "agents/tools/files.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <cerrno>
#include <cstring>

#include "agents/tools/arguments.h"
#include "base/error.h"
#include "base/files/file.h"
#include "state/locks.h"
#include "workspace/files/project_files.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

// 20 << 20 is 20,971,520 bytes; a file of exactly that size is still read.
constexpr std::size_t kMaxBytes = 20 << 20;
constexpr mode_t kFileMode = 0644;
constexpr mode_t kFolderMode = 0755;
// Both hold tokens of external servers, and are changed together.
constexpr std::string_view kServersFile = "mcp.json";
constexpr std::string_view kProbesFile = "mcp-probe-cache.json";
constexpr mode_t kSecretMode = 0600;

// errno must still be that of the failed call, so nothing that may set it can come in between.
[[noreturn]] void FailWithReason() { base::ThrowInternal(std::strerror(errno)); }

base::File Open(int folder, const fs::path& path, int flags) {
    // A link in any part of the path makes the open fail, where O_NOFOLLOW would look at the last
    // part alone. O_CLOEXEC keeps the descriptor from programs that this process starts.
    const open_how how{.flags = static_cast<unsigned>(flags | O_CLOEXEC), .resolve = RESOLVE_NO_SYMLINKS};
    return base::File(static_cast<int>(::syscall(SYS_openat2, folder, path.c_str(), &how, sizeof how)));
}

// Made with its parents where they are missing. Not open when that failed.
base::File OpenFolder(const fs::path& path) {
    base::File folder = Open(AT_FDCWD, path, O_RDONLY | O_DIRECTORY);
    // Only a missing folder is made; other failures go back with errno. With just /a there, /a/b/c
    // recurses up to /a, then b is made in it and c in b. A path with nothing below its root ends
    // the recursion.
    if (folder.IsOpen() || errno != ENOENT || !path.has_relative_path()) return folder;
    const base::File parent = OpenFolder(path.parent_path());
    if (!parent.IsOpen()) return {};
    // Somebody else may have made the folder meanwhile, which is as good. If it is something else
    // than a folder, the open below fails.
    if (!parent.MakeFolder(path.filename(), kFolderMode) && errno != EEXIST) return {};
    return Open(parent.Number(), path.filename(), O_RDONLY | O_DIRECTORY);
}

}  // namespace

std::optional<base::Folder::PlainFile> OpenToolFile(const fs::path& path) {
    // Without O_NONBLOCK, opening a named pipe would wait for its writer.
    base::File file = Open(AT_FDCWD, path, O_RDONLY | O_NONBLOCK | O_NOCTTY);
    // ENOTDIR says that a part of the way is no folder, so nothing can exist below it: that counts
    // as missing too. A link on the way is an error instead.
    if (!file.IsOpen() && (errno == ENOENT || errno == ENOTDIR)) return std::nullopt;
    struct stat status {};
    // Asks the descriptor and not the path, so type and size are those of the file that was
    // opened, even if the path names another by now.
    if (!file.IsOpen() || ::fstat(file.Number(), &status) != 0) FailWithReason();
    if (!S_ISREG(status.st_mode)) base::ThrowInternal("Path is not a file");
    return base::Folder::PlainFile{.file = std::move(file), .size = static_cast<std::uint64_t>(status.st_size)};
}

std::optional<std::string> ReadToolFile(const fs::path& path) {
    const auto found = OpenToolFile(path);
    if (!found) return std::nullopt;
    if (found->size > kMaxBytes)
        base::ThrowInternal(
            fmt::format("the file has {} MB, and tools read at most {} MB: take a part of it with a "
                        "command",
                        found->size >> 20, kMaxBytes >> 20));
    return found->Read();
}

void WriteToolFile(const fs::path& path, std::string_view content, FileMode mode) {
    const base::File folder = OpenFolder(path.parent_path());
    if (!folder.IsOpen()) base::ThrowInternal(std::string("create directory failed: ") + std::strerror(errno));
    const std::string name = path.filename();
    // The name alone decides, in whatever folder the file is.
    const bool is_secret = name == kServersFile || name == kProbesFile;
    // Works within the opened folder. If the name is a link, the link itself is replaced and its
    // target stays as it was.
    if (!folder.Replace(name, content, is_secret ? kSecretMode : kFileMode,
                        mode == FileMode::Keep ? base::File::Access::Keep : base::File::Access::Set))
        FailWithReason();
}

void WithFileMutation(const BuiltinServices& services, const ToolContext& context, const fs::path& path,
                      const std::function<void()>& work) {
    std::string own;  // the path within the project's folder
    if (!context.project.empty()) {
        const base::Folder folder = services.files.FolderOf(context.project);
        folder.Make({}, kFolderMode);  // an agent that works elsewhere may come first
        // For the folder /p, the path /p/a/b becomes a/b, and one outside begins with "..".
        // Without a project it stays empty.
        own = path.lexically_relative(folder.Locate({}));
    }
    // One lock for both files, since they are changed together.
    if (own == kProbesFile) own = kServersFile;
    // Paths that ProjectFiles allows share the lock of the project's files; others get one named
    // after the whole path. It is held until this function returns, also when the work throws.
    const state::LockHandle lock = workspace::ProjectFiles::IsAllowed(own)
                                       ? services.files.Lock(context.project, own, context.stop)
                                       : services.locks.WaitForLock("write-file " + path.native(), context.stop);
    if (!lock) base::ThrowInternal("the run was stopped");
    work();
}

ToolResult RunOnFile(const FileTool& tool, const ToolContext& context, const ToolCall& call,
                     const std::function<std::string(const fs::path& path)>& work) {
    const std::string named = NormalizeToolPath(call.Str("path"));
    fs::path path;
    try {
        path = tool.changesFiles ? context.reach.CheckPath(named) : context.reach.CheckReadPath(named);
    } catch (const base::Error& refusal) {
        // There is no checked path yet, so the refusal is reported with the path as the model
        // named it.
        context.EmitToolResult(tool.title, named, refusal.what());
        return {.observation = fmt::format("The {} operation was blocked: {}", tool.operation, refusal.what()),
                .argsSummary = Summary("path", named),
                .hasFailed = true};
    }
    ToolResult result{.observation = {}, .argsSummary = Summary("path", path.native())};
    std::string error;
    try {
        result.observation = work(path);
    } catch (const base::Error& failure) {
        // The model gets the failure as its observation, and the same text marks the result as
        // failed below.
        result.observation = error = failure.what();
    }
    result.hasFailed = !error.empty();
    context.EmitToolResult(tool.title, path, error);
    return result;
}

}  // namespace agents
