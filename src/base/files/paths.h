#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/files/file.h"
#include "base/time.h"

// Safe handling of paths that contain user input. Never join such paths by hand.
namespace base {

// A name as one part of a path. Throws Error (illegalParams) when it is empty, "." or "..", or holds a slash of either
// kind or a control character.
std::filesystem::path Segment(std::string_view name);

// The rest of a path that lies in this folder; "" for the folder itself, and nothing for a path elsewhere. Both are
// compared as they stand: only for paths without links does the answer say where a file is.
std::optional<std::filesystem::path> RestWithin(const std::filesystem::path& folder, const std::filesystem::path& path);
inline bool IsWithin(const std::filesystem::path& folder, const std::filesystem::path& path) {
    return RestWithin(folder, path).has_value();
}

// A folder that no path can escape from, whether by "..", an absolute path or a symbolic link. The paths of its
// operations are relative to it; all throw Error when they fail.
//
// A file's new content is complete or not there at all, also after a crash or on a full disk. Missing parent folders
// are made; whoever may read the file by its mode may enter them.
class Folder {
public:
    // It need not be there yet, and may itself be reached through links.
    explicit Folder(std::filesystem::path top) : top_(std::move(top)) {}
    // A folder within this one. A link in its place must not lead out of this one.
    Folder Inner(std::string_view name) const;

    static constexpr std::size_t kMaxFileSize = 32 << 20;

    struct Content {
        std::string bytes;
        Time changedAt;
    };
    // Nothing when there is no such file.
    std::optional<Content> Read(const std::filesystem::path& path, std::size_t max = kMaxFileSize) const;

    struct PlainFile {
        File file;
        std::uint64_t size = 0;
        Time changedAt;

        // At most `size` bytes: the file may be growing. Throws Error when it can't be read.
        std::string Read() const;
    };
    // For files that are too large to be read at once. Nothing when there is none; throws for a folder or a pipe.
    std::optional<PlainFile> Open(const std::filesystem::path& path) const;

    struct Entry {
        std::string name;
        bool isFolder = false;
        bool isLink = false;
        std::int64_t size = 0;
        Time changedAt;
    };
    // By name. A link that stays within this folder looks like what it leads to. Nothing when there is no such folder.
    std::optional<std::vector<Entry>> List(const std::filesystem::path& path) const;
    // The same for a folder in which anybody may have made any number of files.
    struct Listing {
        std::vector<Entry> first;
        std::size_t total = 0;
    };
    std::optional<Listing> ListFirst(const std::filesystem::path& path, std::size_t max) const;

    // A folder's whole path without links: for other programs, and for whoever comes back to it later. Nothing when
    // there is no such folder.
    std::optional<std::filesystem::path> Find(const std::filesystem::path& path) const;
    // The same for the nearest folder of the path that is there.
    std::filesystem::path Locate(const std::filesystem::path& path) const;

    // Replaces the file, or a link in its place.
    void Write(const std::filesystem::path& path, std::string_view content, mode_t mode,
               File::Durable durable = File::Durable::Now) const;
    // Makes durable what was written for `Later`. For thousands of files, one call takes a fraction of the time.
    void Sync() const;
    // For files of people: one that is there keeps its mode, owner and access list, and a link leads to it.
    void Update(const std::filesystem::path& path, std::string_view content, mode_t mode) const;
    // Writes a new file. False when the name is taken.
    bool Create(const std::filesystem::path& path, std::string_view content, mode_t mode) const;
    // Writes a new file piece by piece: `fill` is given what adds to it. Where the name is taken, it gets one like it,
    // such as "report (2).pdf". Returns its path.
    using Sink = std::function<void(std::string_view piece)>;
    std::filesystem::path Add(const std::filesystem::path& path, mode_t mode,
                              const std::function<void(const Sink& add)>& fill) const;
    // Adds to the end of the file.
    void Append(const std::filesystem::path& path, std::string_view content, mode_t mode) const;
    // Replaces a file that is there.
    void Move(const std::filesystem::path& from, const std::filesystem::path& to) const;
    // Makes a folder, unless it is there. Returns its whole path without links.
    std::filesystem::path Make(const std::filesystem::path& path, mode_t mode) const;

    // Notes that somebody was in the folder now, as if something in it had changed. Without it, nothing happens.
    void Touch(const std::filesystem::path& path) const;

    // A file that isn't there is no failure.
    void Remove(const std::filesystem::path& path) const;
    // The same for a folder with all that it holds. Links are removed, not followed.
    void RemoveAll(const std::filesystem::path& path) const;

private:
    File Top() const;
    File OpenBeneath(const std::filesystem::path& path, int flags) const;
    File MakeFolders(const std::filesystem::path& path, mode_t mode) const;

    std::shared_ptr<const Folder> outer_;
    std::filesystem::path top_;  // within `outer_`, if there is one
};

// A file that was opened to be sent somewhere.
struct NamedFile {
    std::string name;
    Folder::PlainFile content;
};

}  // namespace base
