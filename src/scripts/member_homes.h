#pragma once

#include <filesystem>
#include <string>

#include "base/workers.h"

namespace scripts {

// The homes of programs that agents run in folders of their own. Each process has such homes in its "scratch", while
// the folders lie in a "space" that all processes of a cluster share. So each removes by itself what is left of a
// folder that another one has deleted: beside the homes lies a link from each to its folder.
class MemberHomes {
public:
    explicit MemberHomes(const std::filesystem::path& server_folder);

    // `folder` is whole and without links.
    void Note(const std::string& home, const std::filesystem::path& folder) const;
    void RemoveLeft() const;

private:
    const std::filesystem::path space_;
    const std::filesystem::path homes_;
    const std::filesystem::path links_;
    const base::PeriodicTask task_;
};

}  // namespace scripts
