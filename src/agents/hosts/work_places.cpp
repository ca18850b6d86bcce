/*
 * Decides in which folder an agent works, which ones it may read and where its skills lie. Of puts
 * this together: who may write gets the project's folder or a chosen one that CheckWorkDir
 * accepts, and others get a folder of their own and read the project's without its secret files.
 * Whether one folder lies in another is judged on resolved paths, so links and ".." don't mislead
 * the comparison.
 */
#include "agents/hosts/work_places.h"

#include <fmt/format.h>

#include <algorithm>

#include "accounts/users.h"
#include "agents/skills/skill_names.h"
#include "base/files/files.h"
#include "base/files/paths.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "workspace/files/project_files.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

constexpr mode_t kFolderMode = 0755;

// Compares text only, so callers resolve both paths first. A folder counts as inside itself, since
// the relative path is then "."; from /a/b to /a/c it is "../c", which is outside. An empty result
// means that no relative path exists.
bool IsInside(const fs::path& folder, const fs::path& path) {
    const fs::path relative = path.lexically_relative(folder);
    return !relative.empty() && *relative.begin() != "..";
}

// weakly_canonical follows links in the part of the path that exists, so a folder that is yet to
// be made can be checked, too.
fs::path Resolved(const fs::path& path) {
    std::error_code unreadable;
    const fs::path resolved = fs::weakly_canonical(path, unreadable);
    return unreadable ? path.lexically_normal() : resolved;
}

}  // namespace

fs::path WorkPlaces::ProjectSpaceDir(const std::string& project) const {
    return server_ / "space" / base::Segment(project);
}

void WorkPlaces::CheckWorkDir(const std::string& user, const std::string& project, const std::string& work_dir) const {
    if (base::Trim(work_dir).empty()) return;
    // An absolute path replaces server_ when joined, so "/data" stays "/data", while "space/x"
    // lies below the server's folder.
    const fs::path folder = Resolved(server_ / base::Trim(work_dir));
    if (IsInside(Resolved(ProjectSpaceDir(project)), folder)) return;
    if (!users_.IsAdministrator(user))
        base::ThrowInvalid("only administrators may choose a working folder outside the project's own");
    const fs::path server = Resolved(server_);
    // Checked both ways and for administrators, too: a parent such as "/" would hold the server's
    // files just as a folder within does.
    if (IsInside(server, folder) || IsInside(folder, server))
        base::ThrowInvalid(fmt::format("{} holds files of the server: choose another working folder", folder.native()));
}

std::vector<fs::path> WorkPlaces::SkillDirs(const std::string& project, const std::string& agent) const {
    std::vector<fs::path> folders{server_ / "skills", ProjectSpaceDir(project) / "skills"};
    if (!agent.empty()) folders.push_back(ProjectSpaceDir(project) / "agents" / base::Segment(agent) / "skills");
    return folders;
}

std::vector<SkillFolder> WorkPlaces::SkillFolders(const std::string& project, const std::string& agent) const {
    const base::Folder space = base::Folder(server_ / "space").Inner(project);
    std::vector<base::Folder> folders{base::Folder(server_ / "skills"), space.Inner("skills")};
    if (!agent.empty()) folders.push_back(space.Inner("agents").Inner(agent).Inner("skills"));
    std::vector<SkillFolder> places;
    // Pairs the two lists by position, as places.size() is the index of the next entry. SkillDirs
    // and `folders` must therefore keep the same order and length.
    for (const fs::path& path : SkillDirs(project, agent)) places.push_back({path, std::move(folders[places.size()])});
    return places;
}

bool WorkPlaces::HasSkill(const std::string& name, const std::string& project, const std::string& agent) const {
    std::error_code missing;
    // The error code keeps a folder that doesn't exist from throwing; it just counts as having no
    // such skill.
    return IsSkillDirName(name) && std::ranges::any_of(SkillDirs(project, agent), [&](const fs::path& folder) {
               return fs::is_directory(folder / name, missing);
           });
}

void WorkPlaces::RemoveAgentFolder(const std::string& project, const std::string& agent) const try {
    base::Folder(ProjectSpaceDir(project)).RemoveAll(fs::path("agents") / base::Segment(agent));
} catch (const base::Error& error) {
    base::log::Warning("the folder of the agent {} stays: {} {}", agent, error.what(), error.Cause());
}

WorkPlace WorkPlaces::Of(const WebChatConfig& config) const {
    const fs::path space = ProjectSpaceDir(config.project);
    WorkPlace place{.skillFolders = SkillFolders(config.project, config.agentUid)};
    for (const SkillFolder& folder : place.skillFolders) place.readDirs.push_back(folder.path);
    if (config.mayWrite) {
        // Throws before anything is made on the disk.
        CheckWorkDir(config.user, config.project, config.workDir);
        const auto chosen = base::Trim(config.workDir);
        place.workDir = chosen.empty() ? space : (server_ / chosen).lexically_normal();
        place.isInProject = IsInside(Resolved(space), Resolved(place.workDir));
    } else {
        place.workDir = space / "members" / base::Segment(config.user);
        place.readDirs.push_back(space);
        // The whole project was opened for reading just above, so these files have to be closed
        // one by one.
        for (const char* name : workspace::kSecretFiles) place.closedFiles.push_back(space / name);
    }
    base::MakeFolder(place.workDir, kFolderMode);
    return place;
}

}  // namespace agents
