#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/files/paths.h"
#include "engine/parameters/filled_text.h"

namespace runs {
class Run;
}
namespace scripts {
class Runner;
}

namespace workspace {

class ProjectFiles;

// Turns a setting that names a file into its path, for all nodes that read or write one.
//
// Its author may name any file that the project's scripts reach, but not those that hold the server's secrets. What the
// run's data add may come from a stranger: it leads neither up nor out of the project's folder, and neither to the
// server's own files there nor into a chat with somebody else.
class NamedFiles {
public:
    // Files in `more_folders` may be named as whole paths, too.
    NamedFiles(scripts::Runner& scripts, const ProjectFiles& files, std::vector<std::string> more_folders)
        : scripts_(scripts), files_(files), more_folders_(std::move(more_folders)) {}

    // All throw Error for what may not be named so.
    // Opens a file with the rights of the project's scripts. Nothing when there is none that they could read.
    std::optional<base::Folder::PlainFile> Open(const runs::Run& run, const engine::FilledText& name) const;
    // The path of a file to write, within the project's folder.
    std::string PathToWrite(const runs::Run& run, const engine::FilledText& name) const;
    // The path of a folder, or of what isn't a file of the project. Whoever reads one of those opens it as above.
    std::string Path(const runs::Run& run, const engine::FilledText& name) const;

    // The folders of the project in which agents work for who talks to this run. The chats plug themselves in.
    std::function<std::vector<std::filesystem::path>(const runs::Run& run)> chatFolders;
    // Those in which bots keep what people send them. The chats name them.
    std::vector<std::filesystem::path> sentFolders;

private:
    // Whether this path within the project's folder leads to the server's own files there, and data have named it.
    // Throws Error when it leads to a secret.
    bool LeadsTooFar(const runs::Run& run, const engine::FilledText& name, const std::filesystem::path& path) const;
    // Whether data lead from the folder that the author has written out to what people have sent to bots. Nodes hand on
    // whole paths of such files.
    bool LeadsToSentFiles(const std::string& project, const engine::FilledText& name,
                          const std::filesystem::path& path) const;
    bool IsInOwnChat(const runs::Run& run, const std::filesystem::path& path) const;
    // Whether the author has written out how the path begins, with a folder or a part that keeps it apart from others.
    bool HasOwnPlace(const runs::Run& run, const engine::FilledText& name, std::string_view path) const;

    scripts::Runner& scripts_;
    const ProjectFiles& files_;
    const std::vector<std::string> more_folders_;
};

}  // namespace workspace
