#pragma once

#include <filesystem>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/data_owners.h"
#include "base/files/paths.h"
#include "state/locks.h"

namespace workspace {

// People may write a path with slashes around it.
std::string_view WithoutSlashes(std::string_view path);

// What lies in a project's folder, but not for members who may only read: the tokens of external servers, and what
// agents were told and have read. A save, or one that was cut off, has a file beside them whose name begins in the same
// way.
inline constexpr const char* kSecretFiles[] = {"mcp.json", "mcp-probe-cache.json", "agent_traces"};
// Whether a path within a project's folder leads to one of them, also by a link.
bool LeadsToSecret(const base::Folder& space, const std::filesystem::path& path);

// Whether a path within a project's folder, `space`, is or holds a place that the server keeps for itself, or lies in
// one: it or the project's scripts run what is there, or agents follow it. People change these on the pages, and their
// agents do. Nodes refuse them wherever a workflow's data may name what they write, for a stranger may have sent it.
bool IsServersOwn(const base::Folder& space, const std::filesystem::path& path);
// The same for a file. Where each member or chat has a folder, what lies beside these folders is people's own.
bool IsServersOwnFile(const base::Folder& space, const std::filesystem::path& path);

// Whether programs may run a file of this path or go by it unasked: scripts of the project find modules by their names
// where they start or lie. Nodes refuse it where the workflow's data alone decide on the path.
bool MayBeCode(const std::filesystem::path& path);

// The files that each project has in a folder of its own, "space/<project>", for people, workflows and agents alike.
// Paths are those that people name, relative to that folder. All operations throw Error; those for a path that isn't
// allowed have the code illegalParams, and their cause says why.
class ProjectFiles final : public accounts::DataOwner {
public:
    ProjectFiles(const std::filesystem::path& server_folder, state::Locks& locks)
        : spaces_(server_folder / "space"), locks_(locks) {}

    // Whether people may name a file so.
    static bool IsAllowed(std::string_view path);
    // The path without the slashes around it. It can't lead out of its folder; the empty one is the project's folder.
    static std::filesystem::path ResolveProjectFilePath(std::string_view path, bool allow_empty = false);

    base::Folder FolderOf(const std::string& project) const;

    // Where in its folder a project has what people see under this path.
    std::filesystem::path FindSeen(const std::string& project, const std::filesystem::path& path) const;
    // Of more than 10,000 entries, the first ones by name. None when there is no such folder.
    base::Folder::Listing GetFileList(const std::string& project, std::string_view folder) const;
    // Throws when there is no such file.
    base::Folder::PlainFile Open(const std::string& project, std::string_view path) const;
    // Whether an open file is one of `kSecretFiles`, by whatever link it was found.
    bool IsSecret(const std::string& project, const base::File& file) const;

    // False when the name is taken.
    bool CreateFile(const std::string& project, std::string_view path, std::string_view content) const;
    // Also makes a missing file.
    void UpdateFileContent(const std::string& project, std::string_view path, std::string_view content) const;
    // What changes with the content of a file.
    static std::string VersionOf(std::string_view content);
    // What people get of a file as a text.
    static constexpr std::uint64_t kMaxText = 50 << 20;
    // For who has read this version of the file. False when it has got another content since; throws when it has gone.
    bool ReplaceVersion(const std::string& project, std::string_view path, std::string_view version,
                        std::string_view content) const;
    void AppendToFile(const std::string& project, std::string_view path, std::string_view content) const;
    // One that isn't there is no failure.
    void RemoveFile(const std::string& project, std::string_view path) const;
    void CreateProjectDirectory(const std::string& project, std::string_view path) const;
    // Removes what it can. Throws Error with a line for each path that stays.
    void DeleteFile(const std::string& project, const std::vector<std::string>& paths) const;

    bool ForgetProject(const std::string& project, const std::stop_token& stop) override;

    // For who reads a file and then writes it: others who lock it wait. Null once `stop` is requested.
    state::LockHandle Lock(const std::string& project, std::string_view path, std::stop_token stop) const;

private:
    std::filesystem::path Find(const std::string& project, std::string_view path, bool allow_empty = false) const;
    static std::string LockName(const std::string& project, std::string_view path);

    const base::Folder spaces_;
    state::Locks& locks_;
};

}  // namespace workspace
