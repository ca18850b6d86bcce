#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "storage/database.h"
#include "workspace/files/project_files.h"
#include "workspace/files/upload_file.h"

namespace workspace {

// Files that people have uploaded, for example into a chat. They lie in the folder "knowledge" of their project.
class Uploads {
public:
    static constexpr std::size_t kMaxBytes = 20 << 20;

    Uploads(storage::Databases& databases, const ProjectFiles& files) : databases_(databases), files_(files) {}

    // Keeps the content and gives its file id. `name` may come with the path that it had on the sender's computer.
    std::string Add(const std::string& project, const std::string& user, std::string_view name,
                    std::string_view content);

    // A record of the same project and file id gets the new name and place instead of a second row.
    void AddUploadFile(const UploadFile& upload);
    // One row for each project that has such a file, that of the given project first.
    std::vector<UploadFile> GetUploadFiles(const std::string& file_id, const std::string& project) const;
    // Throws Error when it has gone.
    base::Folder::PlainFile Open(const UploadFile& upload) const;
    // Stays while a workflow, a snippet, a custom node, a variable, an open run or an agent of the project names it, by
    // its file id or its path.
    void Remove(const std::string& project, const std::string& file_id);
    // Removes a file, and puts the one with the id `next` in its place if it is of the same kind: whoever reads that
    // path gets the new content.
    void Replace(const std::string& project, const std::string& file_id, const std::string& next);

    // Whether an agent of the project is told this name. The agents plug themselves in.
    std::function<bool(const std::string& project, const std::string& name)> isToldToAgents;

private:
    bool IsNamed(const std::string& project, const std::string& name) const;
    std::optional<std::string> FindPath(const std::string& project, const std::string& file_id) const;
    std::string Keep(const std::string& project, const std::string& name, const std::string& file_id,
                     std::string_view content) const;
    bool IsTaken(const std::string& project, const std::string& path, const std::string& file_id) const;
    bool Holds(const std::string& project, const std::string& path, std::string_view content) const;

    storage::Databases& databases_;
    const ProjectFiles& files_;
};

// What remains of a file's name as a browser sends it: the part behind the last slash of either kind. Throws Error
// (invalidParams) when that names no file.
std::string SentName(std::string_view name);

}  // namespace workspace
