#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/files/paths.h"
#include "runs/live/observer.h"
#include "storage/database.h"

namespace workspace {

// The files that a node makes for later nodes of its run. They lie in the project's folder, where a run finds them on
// every machine and after a restart, and whatever opens the project's files opens these, too. They vanish with the run,
// or with the last one that may have got them from it.
//
// So do the folders in which agents work for whoever has begun the run, unless he writes in a chat.
class RunFiles final : public runs::Observer {
public:
    RunFiles(storage::Databases& databases, const std::filesystem::path& server_folder)
        : databases_(databases), spaces_(server_folder / "space") {}

    // Returns the file's path as nodes name it, from the server's folder.
    std::string SaveFile(const runs::Run& run, const std::string& name, std::string_view content) const;

    // Within the project's folder, where the data of other runs don't lead (NamedFiles).
    static std::filesystem::path FolderOfAgents(const std::string& uid);

    void Closed(runs::Run& run) override;
    // Removes what had to stay for another run, and what a crash has left, after a day. A run may wait for longer.
    void RemoveOld() const;

private:
    bool IsNeeded(const std::string& project, const std::string& uid) const;

    storage::Databases& databases_;
    const base::Folder spaces_;
};

}  // namespace workspace
