#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/files/paths.h"

namespace workspace {

// The file of a snippet, and the server's mark of what it held when it last agreed with the row. By the mark a person's
// edit is told from a file that is merely behind, without comparing two machines' clocks. Marks lie in the server's own
// folder and outlive a restart.
class SnippetFile {
public:
    using Content = base::Folder::Content;

    // `path` lies below `server_folder`.
    SnippetFile(const std::filesystem::path& server_folder, const std::filesystem::path& path);

    std::optional<Content> Read() const { return folder_.Read(name_); }
    // Also marks it.
    void Write(const std::string& code) const;
    // A failure is harmless: the file just stays.
    void Remove() const;

    void Mark(const Content& content) const;
    bool IsMarked(const Content& content) const;
    // Whether it has other bytes than the mark, and a later time. Nothing without a mark.
    std::optional<bool> IsEdited(const Content& content) const;
    // Whether nobody has written to it since the mark.
    bool IsUntouched(const Content& content) const;

private:
    struct Marked {
        std::string md5;
        std::int64_t changedAt = 0;
    };
    std::optional<Marked> ReadMark() const;

    // Scripts and uploads may put links there, which must not lead to other files of the server's.
    const base::Folder folder_;
    const std::filesystem::path name_;
    const base::Folder marks_;
    const std::string mark_name_;
};

// Times of files count in whole seconds: as precise as people's tools are.
std::int64_t Seconds(base::Time time);

}  // namespace workspace
