/*
 * Turns a project and a path that people name into a place in the project's folder, and reads,
 * writes and removes files there. Such a path is checked by ResolveProjectFilePath, matched with
 * what exists by FindSeen, and then handed to the folder from FolderOf. The free functions judge
 * paths for callers such as NamedFiles, and compare places after following links and ignoring
 * case. Plain writes take no lock: whoever reads before writing holds Lock or uses ReplaceVersion,
 * which share their lock names.
 */
#include "workspace/files/project_files.h"

#include <algorithm>
#include <climits>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/files/seen_path.h"
#include "base/log/log.h"
#include "base/text/characters.h"

namespace workspace {
namespace {

constexpr mode_t kFileMode = 0644;
constexpr mode_t kFolderMode = 0755;

// Names directly in a project's folder. Those of `kSecretFiles` and `kPeoplesFolders` must stand
// here, too: IsServersOwnFile looks at the latter only after IsServersOwn has said yes.
constexpr const char* kServersOwn[] = {
    "mcp.json", "mcp-probe-cache.json", "agent_traces", "agents", "chats", "knowledge",
    "members",  "node_modules",         "skills",       "snippet"};

// In these each member or chat has a folder.
constexpr const char* kPeoplesFolders[] = {"chats", "members"};

// Of the languages in which people write scripts, with what these load.
constexpr std::string_view kCodeEndings[] = {".cjs", ".go", ".js",  ".lua", ".mjs", ".node",
                                             ".php", ".py", ".pyc", ".sh",  ".so"};

// DeleteFile tells a refused path from a failed removal by this code.
[[noreturn]] void Refuse(const char* cause) {
    throw base::Error(base::codes::kIllegalParams, std::string(base::codes::kIllegalParams), cause);
}

// Null for a good path.
const char* FaultIn(std::string_view path) {
    if (path.size() > PATH_MAX) return "the path is too long";
    // Finds the two dots anywhere, so a name such as "a..b" is refused as well.
    if (path.find('\\') != path.npos || path.find("..") != path.npos)
        return "absolute, traversal, or platform-specific path is not allowed";
    // The bytes are taken as unsigned, or those of letters beyond ASCII could be negative and
    // count as control characters.
    if (std::ranges::any_of(path, [](unsigned char c) { return c < ' ' || c == 0x7F; }))
        return "control character in file path";
    // Goes from slash to slash: "a//b" gives "a" and then an empty segment, which is refused. The
    // last segment has no slash after it, hence the min. An empty path has no fault here, so
    // callers check for it themselves.
    for (std::string_view rest = path; !rest.empty();) {
        const std::string_view segment = rest.substr(0, rest.find('/'));
        if (segment.empty() || segment == ".") return "invalid file path segment";
        rest.remove_prefix(std::min(segment.size() + 1, rest.size()));
    }
    return nullptr;
}

// Where a write to this path ends up, in small letters: a shared file system may ignore their case.
std::filesystem::path TargetOf(std::filesystem::path path) {
    // Ends the loop for links that lead in a circle. A relative link is read from the folder that
    // holds it, while an absolute one replaces the whole path.
    constexpr int kMaxLinks = 40;  // as the system has it
    std::error_code missing;
    // Also a link to what isn't there yet.
    for (int links = 0; links < kMaxLinks && std::filesystem::is_symlink(path, missing); ++links)
        path = path.parent_path() / std::filesystem::read_symlink(path, missing);
    // Follows links in the folders above, too, and keeps the names that aren't there yet. If that
    // fails, the path is compared as far as the loop has got.
    const std::filesystem::path target = std::filesystem::weakly_canonical(path, missing);
    return base::LowerUnicode((missing ? path : target).native());
}

// Under hidden names programs look for their settings and modules. Nodes hand each other the files of their run, which
// have one, too.
bool IsHidden(const std::filesystem::path& name) {
    // ".git" is hidden, ".run-7" is not.
    return name.native().starts_with('.') && !name.native().starts_with(".run-");
}

// The folder is the home of the project's scripts.
bool IsOfHome(const std::filesystem::path& path) { return !path.empty() && IsHidden(*path.begin()); }

}  // namespace

bool IsServersOwn(const base::Folder& space, const std::filesystem::path& path) {
    const std::filesystem::path top = space.Make({}, kFolderMode);
    const std::filesystem::path target = TargetOf(top / path);
    // A target outside the project's folder has no rest within it, and the empty path is not of
    // the home. Only the first name counts here, so "docs/.git" is left to MayBeCode.
    if (IsOfHome(base::RestWithin(TargetOf(top), target).value_or(""))) return true;
    // Whoever works in such a place may have put a link there, which leads anywhere.
    const std::filesystem::path written = base::LowerUnicode((top / path).lexically_normal().native());
    // Three ways to meet such a place: the target lies in it, the target is a folder that holds
    // it, or the path as written goes through it. The last one catches "chats/x" when x is a link
    // to somewhere else.
    return std::ranges::any_of(kServersOwn, [&](const char* name) {
        const std::filesystem::path own = TargetOf(top / name);
        return base::IsWithin(own, target) || base::IsWithin(target, own) ||
               base::IsWithin(base::LowerUnicode((top / name).native()), written);
    });
}

bool IsServersOwnFile(const base::Folder& space, const std::filesystem::path& path) {
    if (!IsServersOwn(space, path)) return false;
    const std::filesystem::path top = space.Make({}, kFolderMode);
    const std::filesystem::path target = TargetOf(top / path);
    std::error_code missing;
    // A file "chats/a.png" lies right beside the chats' folders and is people's own;
    // "chats/7/a.png" is in one of them and is not. A folder stays the server's. A path where
    // nothing exists yet is judged as a file.
    return std::filesystem::is_directory(top / path, missing) ||
           std::ranges::none_of(kPeoplesFolders,
                                [&](const char* name) { return target.parent_path() == TargetOf(top / name); });
}

bool LeadsToSecret(const base::Folder& space, const std::filesystem::path& path) {
    const std::filesystem::path top = space.Make({}, kFolderMode);
    const std::filesystem::path target = TargetOf(top / path);
    // Asks in one direction only: a folder that merely holds a secret, such as the project's own,
    // doesn't count as one.
    return std::ranges::any_of(kSecretFiles,
                               [&](const char* name) { return base::IsWithin(TargetOf(top / name), target); });
}

bool MayBeCode(const std::filesystem::path& path) {
    // Small letters make "Run.PY" count like "run.py". Hidden names and node_modules count at any
    // depth.
    const std::filesystem::path small = base::LowerUnicode(path.native());
    // A package.json can name any file as the code of a module.
    return small.filename() == "package.json" || std::ranges::count(kCodeEndings, small.extension().native()) > 0 ||
           std::ranges::any_of(small, [](const auto& name) { return IsHidden(name) || name == "node_modules"; });
}

// The result points into the caller's text, which must outlive it. A path of nothing but slashes
// becomes empty.
std::string_view WithoutSlashes(std::string_view path) {
    while (path.starts_with('/')) path.remove_prefix(1);
    while (path.ends_with('/')) path.remove_suffix(1);
    return path;
}

bool ProjectFiles::IsAllowed(std::string_view path) {
    return !WithoutSlashes(path).empty() && !FaultIn(WithoutSlashes(path));
}

std::filesystem::path ProjectFiles::ResolveProjectFilePath(std::string_view path, bool allow_empty) {
    // Comes before the check, which would take the first slash of "/docs/a.txt" for an empty
    // segment.
    path = WithoutSlashes(path);
    if (path.empty() && !allow_empty) Refuse("empty file path");
    if (const char* fault = FaultIn(path)) Refuse(fault);
    return path;
}

// The empty path is refused unless the caller asks for it, as GetFileList does. This keeps
// DeleteFile from removing a project's whole folder for an empty or "/" path.
std::filesystem::path ProjectFiles::Find(const std::string& project, std::string_view path, bool allow_empty) const {
    return FindSeen(project, ResolveProjectFilePath(path, allow_empty));
}

std::filesystem::path ProjectFiles::FindSeen(const std::string& project, const std::filesystem::path& path) const {
    // Its folder is made with the first file.
    const auto top = FolderOf(project).Find({});
    // Without a folder there is nothing to match, so the name gets its composed form, as in
    // LockName.
    return top ? base::FindSeen(*top, path) : std::filesystem::path(base::Composed(path.native()));
}

base::Folder ProjectFiles::FolderOf(const std::string& project) const {
    // The project becomes the name of a folder, so it may bring no separator that would lead into
    // another project's.
    if (project.empty() || project.find_first_of("/\\") != project.npos || project.find("..") != project.npos)
        Refuse("invalid project");
    return spaces_.Inner(project);
}

base::Folder::Listing ProjectFiles::GetFileList(const std::string& project, std::string_view folder) const {
    constexpr std::size_t kMax = 10'000;
    const auto path = Find(project, folder, true);
    return FolderOf(project).ListFirst(path, kMax).value_or(base::Folder::Listing());
}

base::Folder::PlainFile ProjectFiles::Open(const std::string& project, std::string_view path) const {
    auto file = FolderOf(project).Open(Find(project, path));
    if (!file) throw base::Error(base::codes::kNotExist);
    return *std::move(file);
}

bool ProjectFiles::IsSecret(const std::string& project, const base::File& file) const {
    const std::string path = file.Path().lexically_relative(FolderOf(project).Locate({}));
    // An empty path means that the two places can't be related, and counts as a secret. Comparing
    // beginnings covers what lies in "agent_traces/" and also a file like "mcp.json.tmp".
    return path.empty() || std::ranges::any_of(kSecretFiles, [&](const char* name) { return path.starts_with(name); });
}

bool ProjectFiles::CreateFile(const std::string& project, std::string_view path, std::string_view content) const {
    return FolderOf(project).Create(Find(project, path), content, kFileMode);
}

void ProjectFiles::UpdateFileContent(const std::string& project, std::string_view path,
                                     std::string_view content) const {
    FolderOf(project).Update(Find(project, path), content, kFileMode);
}

// Depends on the content alone: a file that is changed and then changed back has its old version
// again.
std::string ProjectFiles::VersionOf(std::string_view content) { return base::Sha256(content); }

bool ProjectFiles::ReplaceVersion(const std::string& project, std::string_view path, std::string_view version,
                                  std::string_view content) const {
    // Held until the end, so that nobody who takes the same lock writes between reading and
    // replacing. UpdateFileContent takes none itself and can be called under it.
    const state::LockHandle held = locks_.LockOrThrow(LockName(project, path));
    const auto file = FolderOf(project).Open(Find(project, path));
    if (!file) throw base::Error(base::codes::kNotExist);
    // Checked before reading, so that a file of more than 50 MiB isn't loaded into memory.
    if (file->size > kMaxText) return false;
    const std::string stored = file->Read();
    // Who repeats a request gets the same answer.
    if (stored != content && VersionOf(stored) != version) return false;
    UpdateFileContent(project, path, content);
    return true;
}

void ProjectFiles::AppendToFile(const std::string& project, std::string_view path, std::string_view content) const {
    FolderOf(project).Append(Find(project, path), content, kFileMode);
}

void ProjectFiles::RemoveFile(const std::string& project, std::string_view path) const {
    FolderOf(project).Remove(Find(project, path));
}

std::string ProjectFiles::LockName(const std::string& project, std::string_view path) {
    // The path is resolved first, so "/a.txt" and "a.txt/" in project p share the lock
    // "write-file/p/a.txt", and a path that isn't allowed throws before anything is locked.
    return "write-file/" + project + "/" + base::Composed(ResolveProjectFilePath(path).native());
}

state::LockHandle ProjectFiles::Lock(const std::string& project, std::string_view path, std::stop_token stop) const {
    return locks_.WaitForLock(LockName(project, path), std::move(stop));
}

void ProjectFiles::CreateProjectDirectory(const std::string& project, std::string_view path) const {
    const auto folder = Find(project, path);
    FolderOf(project).Make(folder, kFolderMode);
    base::log::Info("[CreateProjectDirectory] success: project={}, path={}", project, folder.native());
}

void ProjectFiles::DeleteFile(const std::string& project, const std::vector<std::string>& paths) const {
    const base::Folder folder = FolderOf(project);
    std::string failures;
    for (const std::string& path : paths) {
        try {
            // Find is within the try, so a path that is refused doesn't keep the others from being
            // removed.
            folder.RemoveAll(Find(project, path));
        } catch (const base::Error& error) {
            const bool refused = error.Code() == base::codes::kIllegalParams;
            const std::string cause =
                refused ? "invalid path: " + error.Cause() : error.what() + (": " + error.Cause());
            // A refused path is the caller's mistake and goes into the answer alone; other
            // failures are logged as well.
            if (!refused) base::log::Error("delete project file failed: project={}, {}", project, cause);
            failures += (failures.empty() ? "" : "\n") + cause;
        }
    }
    if (!failures.empty()) throw base::Error(base::codes::kInternal, failures);
}

bool ProjectFiles::ForgetProject(const std::string& project, const std::stop_token& /*stop*/) {
    // One removal without a loop, so there is no point at which to look at `stop`.
    spaces_.RemoveAll(base::Segment(project));
    return true;
}

}  // namespace workspace
