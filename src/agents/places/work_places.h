#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "agents/places/asker.h"
#include "agents/skills/skills.h"
#include "base/files/paths.h"

namespace accounts {
class Users;
}

namespace scripts {
class Sandbox;
}

namespace agents {

// Where one run may work. Scripts of the project may exchange its folders for links at any time, so these paths are
// settled when the run begins: they are whole, without links, and are never resolved again.
struct WorkPlace {
    std::filesystem::path projectDir;
    std::filesystem::path workDir;          // all that its tools change lies in it
    bool isInProject = true;                // else an administrator has chosen it
    std::vector<SkillFolder> skillFolders;  // of which tools read what the agent has
    std::filesystem::path sharedDir;        // what all chats with its node read; "": none
    std::filesystem::path sentFiles;    // within the project's folder: what the person has sent who talks to the agent
    std::vector<std::string> readDirs;  // what else they may read
    std::vector<std::filesystem::path> closedFiles;  // within these, but not for them
};

// The folders in which agents work: the project's own, "space/<project>", or another that the card names. Who may only
// read the project gets a folder of their own in it.
class WorkPlaces {
public:
    WorkPlaces(std::filesystem::path server_folder, accounts::Users& users, const scripts::Sandbox& closed_files)
        : server_(std::move(server_folder)), users_(users), closed_files_(closed_files) {}

    std::filesystem::path ProjectSpaceDir(const std::string& project) const;
    // Throws Error when this person's agents may not work there: outside the project's folder only those of
    // administrators do, and nobody's where they would reach files that are closed to scripts.
    void CheckWorkDir(const std::string& user, const std::string& project, const std::string& work_dir) const;
    // The same for a folder that a workflow's data names: none of the server's own, and no other project's.
    void CheckNamedDir(const std::string& project, const std::string& work_dir) const;
    // Its whole path without links. Nothing when there is no such folder, or none for this person's agents.
    std::optional<std::filesystem::path> FindWorkDir(const std::string& user, const std::string& project,
                                                     const std::string& work_dir) const;

    // The folders of skills, of which a later one wins: everybody's, the project's, the agent's own. Nothing that
    // agents have put there leads out of them.
    std::vector<SkillFolder> SkillFolders(const std::string& project, const std::string& agent) const;
    // Whether one of these has a folder of that name.
    bool HasSkill(const std::string& name, const std::string& project, const std::string& agent) const;
    // Has the agent of a node work in this folder of the project, or in one of its own for each caller: what it notes
    // down for one person is nothing for others.
    static void WorkIn(Asker& asker, std::string& work_dir, const std::filesystem::path& node_folder);

    // Copies files of the project that a text names, by whole paths or from the server's folder, to where an agent can
    // read them, but none that works for somebody else. Returns the text with their new paths.
    std::string TakeFiles(const WorkPlace& place, const std::string& project, const std::vector<std::string>& files,
                          std::string text) const;
    // What an agent has of its own, once its card is gone.
    void RemoveAgentFolder(const std::string& project, const std::string& agent) const;
    // That in which the agents of a member work who may only read the project.
    void RemoveMemberFolder(const std::string& project, const std::string& member) const;

    const std::filesystem::path& ServerFolder() const { return server_; }
    // Of the agent with this uid; `work_dir` is as its card says. Throws Error for a folder that this person's agents
    // may not use.
    WorkPlace Of(const Asker& asker, const std::string& agent, const std::string& work_dir) const;

private:
    // A folder that somebody has chosen.
    struct Choice {
        bool isInProject = true;
        std::filesystem::path path;  // within the project's folder, else the whole one
    };
    Choice Judge(const std::string& user, const std::string& project, const std::string& work_dir) const;
    base::Folder SpaceOf(const std::string& project) const;

    const std::filesystem::path server_;
    accounts::Users& users_;
    const scripts::Sandbox& closed_files_;
};

}  // namespace agents
