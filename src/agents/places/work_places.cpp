/*
 * Turns the folder names that cards and workflows hold into paths, and decides who may use them.
 * Judge sorts a name into the project's own folder or one outside; CheckWorkDir, CheckNamedDir,
 * FindWorkDir and Of go through it and leave finding or making the folder to base::Folder. Of
 * gathers what one run may read and change, and TakeFiles later copies files into the sentFiles
 * folder of that WorkPlace. The object keeps nothing between calls: what lasts lies on the disk.
 */
#include "agents/places/work_places.h"

#include <fmt/format.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "accounts/users.h"
#include "agents/places/chat_folders.h"
#include "agents/skills/skill_names.h"
#include "base/files/files.h"
#include "base/files/paths.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "base/text/values.h"
#include "scripts/project_path.h"
#include "scripts/sandbox/sandbox.h"
#include "workspace/files/project_files.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

constexpr mode_t kFolderMode = 0755;
constexpr mode_t kFileMode = 0644;
// 1,048,576 bytes: TakeFiles copies a file of two and a half times that in three reads, so it
// never holds a large one whole.
constexpr std::size_t kPiece = 1 << 20;

// Follows links in the part of the path that exists and tidies the rest by its text. When the disk
// can't be read it falls back to the text alone instead of throwing, so links may then remain in
// the result.
fs::path Resolved(const fs::path& path) {
    std::error_code unreadable;
    const fs::path resolved = fs::weakly_canonical(path, unreadable);
    return unreadable ? path.lexically_normal() : resolved;
}

// Nothing for a folder of skills that isn't there, or in whose place a link leads out.
std::optional<fs::path> PlaceOf(const base::Folder& folder, const fs::path& path = {}) try {
    return folder.Find(path);
} catch (const base::Error& error) {
    base::log::Warning("a folder of skills is left out: {}", error.what());
    return std::nullopt;
}

// As cards name it.
std::string Named(const std::string& project, const fs::path& folder) { return fs::path("space") / project / folder; }

// Of makes this folder and RemoveMemberFolder deletes it, so both must take the name from here.
fs::path MemberFolder(const std::string& member) { return fs::path("members") / base::Segment(member); }

}  // namespace

// Only puts the path together: the folder may be missing, and links in it are not followed.
fs::path WorkPlaces::ProjectSpaceDir(const std::string& project) const {
    return server_ / "space" / base::Segment(project);
}

base::Folder WorkPlaces::SpaceOf(const std::string& project) const {
    return base::Folder(server_ / "space").Inner(project);
}

// For project "p", "docs" is taken from the project's folder, but "space/p/docs" begins with
// "space" and is taken from the server's. A choice in the project comes back relative to its
// folder, one outside as a whole path, so callers must look at isInProject before they use the
// path.
WorkPlaces::Choice WorkPlaces::Judge(const std::string& user, const std::string& project,
                                     const std::string& work_dir) const {
    const fs::path space = ProjectSpaceDir(project);
    const fs::path chosen = fs::path(base::Trim(work_dir)).lexically_normal();
    // Nothing chosen means the project's folder itself, as Choice is by default. This must also
    // come before *chosen.begin(), which an empty path doesn't have.
    if (chosen.empty()) return {};
    // Older cards name folders from the server's.
    const bool is_older = *chosen.begin() == "space" || *chosen.begin() == "..";
    const fs::path named = scripts::ProjectPath(space, chosen, is_older ? server_ : space);
    // Links may also lead into the project's folder, but never out of it.
    const fs::path folder = Resolved(named);
    // Compares the name as written with the project's folder as written, then with that folder's
    // real place, and last the real place of both. The first match wins, so a name that lies
    // within keeps its spelling even if a link in it leads out; the later Find or Make through
    // base::Folder has to deal with that.
    for (const auto& [top, path] : {std::pair(space.lexically_normal(), named), std::pair(Resolved(space), named),
                                    std::pair(Resolved(space), folder)})
        if (auto inner = base::RestWithin(top, path)) return {.path = *std::move(inner)};
    // Reached only for folders outside the project. CheckNamedDir passes "" as the user, so it
    // relies on an empty name not being an administrator's.
    if (!users_.IsAdministrator(user))
        base::ThrowInvalid("only administrators may choose a working folder outside the project's own",
                           base::OnPages("agent_cards.folder_outside"));
    // Holds for administrators too. It looks at the folder with its links followed, so a link with
    // a harmless name doesn't get round it.
    if (closed_files_.HoldsClosed(folder))
        base::ThrowInvalid(fmt::format("{} holds files of the server: choose another working folder", folder.native()),
                           base::OnPages("agent_cards.folder_closed").With("folder", folder.native()));
    return {.isInProject = false, .path = folder};
}

void WorkPlaces::CheckWorkDir(const std::string& user, const std::string& project, const std::string& work_dir) const {
    const Choice choice = Judge(user, project, work_dir);
    // Throws for a link that leads out. A project whose folder isn't there yet has none.
    if (choice.isInProject) SpaceOf(project).Find(choice.path);
}

void WorkPlaces::CheckNamedDir(const std::string& project, const std::string& work_dir) const {
    CheckWorkDir("", project, work_dir);
    // CheckWorkDir returns nothing, so Judge is asked again for the path. IsServersOwn gets it
    // relative to the project's folder.
    if (workspace::IsServersOwn(SpaceOf(project), Judge("", project, work_dir).path))
        base::ThrowInvalid(work_dir + " belongs to the server",
                           base::Because("servers_own").At("work_dir").With("value", work_dir));
}

// The catch covers the whole body: a folder that is forbidden and one that can't be looked up both
// give nothing, and callers can't tell them apart.
std::optional<fs::path> WorkPlaces::FindWorkDir(const std::string& user, const std::string& project,
                                                const std::string& work_dir) const try {
    const Choice choice = Judge(user, project, work_dir);
    // An outside folder is its own root here, so the empty path asks for that folder itself.
    return (choice.isInProject ? SpaceOf(project) : base::Folder(choice.path))
        .Find(choice.isInProject ? choice.path : fs::path());
} catch (const base::Error&) {
    return std::nullopt;
}

// Keep this order, since later folders win. Nothing is looked up on the disk yet: PlaceOf drops
// those that are missing. Without an agent there are only the first two.
std::vector<SkillFolder> WorkPlaces::SkillFolders(const std::string& project, const std::string& agent) const {
    const base::Folder space = SpaceOf(project);
    const fs::path path = ProjectSpaceDir(project);
    std::vector<SkillFolder> folders{{server_ / "skills", base::Folder(server_ / "skills")},
                                     {path / "skills", space.Inner("skills")}};
    if (!agent.empty())
        folders.push_back(
            {path / "agents" / base::Segment(agent) / "skills", space.Inner("agents").Inner(agent).Inner("skills")});
    return folders;
}

// The name is tested before it is joined to any path, so one that can't be a skill's never reaches
// the disk.
bool WorkPlaces::HasSkill(const std::string& name, const std::string& project, const std::string& agent) const {
    return IsSkillDirName(name) && std::ranges::any_of(SkillFolders(project, agent), [&](const SkillFolder& place) {
               return PlaceOf(place.folder, name).has_value();
           });
}

// With project "p", node folder "n" and caller's folder "c", the agent works in "space/p/c/work/n"
// and sharedDir becomes "space/p/n", unless the asker is for anybody. Without a caller's folder it
// works in "space/p/n" itself. Both begin with "space", which Judge takes from the server's
// folder.
void WorkPlaces::WorkIn(Asker& asker, std::string& work_dir, const fs::path& node_folder) {
    const std::string shared = Named(asker.project, node_folder);
    work_dir = asker.callersFolder.empty() ? shared : Named(asker.project, asker.callersFolder / "work" / node_folder);
    if (!asker.callersFolder.empty() && !asker.isForAnybody) asker.sharedDir = shared;
}

std::string WorkPlaces::TakeFiles(const WorkPlace& place, const std::string& project,
                                  const std::vector<std::string>& files, std::string text) const {
    const base::Folder space = SpaceOf(project);
    for (const std::string& path : files) {
        const auto inner = base::RestWithin(place.projectDir, path);
        // Where the project's folder ends in "space/<project>", a whole path ends in this short
        // one, so the single search below finds either spelling. Files outside the project, or not
        // named in the text, are passed over.
        const std::string short_path = fs::path("space") / project / inner.value_or("");
        const auto file = inner && text.find(short_path) != text.npos ? space.Open(*inner) : std::nullopt;
        if (!file) continue;
        const auto copy = [&](const base::Folder::Sink& add) {
            for (std::uint64_t at = 0; at < file->size; at += kPiece) {
                const auto piece = file->file.ReadAt(at, kPiece);
                if (!piece) base::FailOnFile("can't read", path, errno);
                add(*piece);
            }
        };
        // Within the project no link leads out, whatever its scripts put there.
        const fs::path name = space.Add(place.sentFiles / inner->filename(), kFileMode, copy).filename();
        // Uses the name that Add gives back, not the one asked for, so that the text points to the
        // file really stored.
        const std::string shown = place.projectDir / place.sentFiles / name;
        // The whole path must go first. Replacing the short one before it would turn
        // "/srv/space/p/a.txt" into "/srv//srv/space/p/c/a.txt".
        boost::replace_all(text, path, shown);
        boost::replace_all(text, short_path, shown);
    }
    return text;
}

// A failure is only logged, so the caller goes on while the folder stays. RemoveMemberFolder lets
// the same error through.
void WorkPlaces::RemoveAgentFolder(const std::string& project, const std::string& agent) const try {
    SpaceOf(project).RemoveAll(fs::path("agents") / base::Segment(agent));
} catch (const base::Error& error) {
    base::log::Warning("the folder of the agent {} stays: {} {}", agent, error.what(), error.Cause());
}

void WorkPlaces::RemoveMemberFolder(const std::string& project, const std::string& member) const {
    SpaceOf(project).RemoveAll(MemberFolder(member));
}

// The project's folder is made first, as the steps after it look up or make folders within it.
// Then mayWrite decides: writers get the folder of the card, others one of their own from which
// they can read the project.
WorkPlace WorkPlaces::Of(const Asker& asker, const std::string& agent, const std::string& work_dir) const {
    const base::Folder project = SpaceOf(asker.project);
    const fs::path space = project.Make({}, kFolderMode);
    WorkPlace place{.projectDir = space};
    // Skill folders that can't be settled drop out; the rest keep their order, and with it which
    // one wins.
    for (SkillFolder& folder : SkillFolders(asker.project, agent))
        if (const auto settled = PlaceOf(folder.folder))
            place.skillFolders.push_back({*settled, std::move(folder.folder)});
    if (!asker.callersFolder.empty()) {
        place.sentFiles = asker.callersFolder;
        project.Touch(place.sentFiles);  // old ones are deleted by when somebody was last there
        if (const auto settled = project.Find(place.sentFiles)) place.readDirs.push_back(*settled);
    }
    // sharedDir is a name like those on cards, so it passes Judge as well. If that folder isn't
    // there yet, the run simply has none.
    if (!asker.sharedDir.empty())
        if (const auto settled = project.Find(Judge(asker.CardOwner(), asker.project, asker.sharedDir).path)) {
            place.sharedDir = *settled;
            place.readDirs.push_back(*settled);
        }
    if (asker.mayWrite) {
        const Choice choice = Judge(asker.CardOwner(), asker.project, work_dir);
        place.isInProject = choice.isInProject;
        // Either way a missing folder is made, so a run doesn't fail because nobody has worked
        // there before.
        place.workDir = choice.isInProject ? project.Make(choice.path, kFolderMode)
                                           : base::Folder(choice.path).Make({}, kFolderMode);
        return place;
    }
    // What the card says about the folder is not used here: a reader's agents work in
    // "members/<user>", whatever work_dir is.
    const fs::path own = MemberFolder(asker.user);
    place.workDir = project.Make(own, kFolderMode);
    // Somebody who might write earlier could keep other folders by a link to them.
    if (place.workDir != space / own) base::ThrowInvalid(own.native() + " is a link: only a folder can be worked in");
    place.readDirs.push_back(space);
    // The whole project has just been opened for reading, so its secret files are taken out again
    // one by one.
    for (const char* name : workspace::kSecretFiles) place.closedFiles.push_back(space / name);
    return place;
}

}  // namespace agents
