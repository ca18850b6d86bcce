#pragma once

#include <sys/types.h>

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/files/file.h"
#include "base/time.h"

// Safe handling of paths that contain user input. Never join such paths by hand.
namespace base {

// A name as one part of a path. Throws Error (illegalParams) when it is empty, "." or "..", or holds a slash of either
// kind or a control character.
std::filesystem::path Segment(std::string_view name);

// A folder that no path can escape from, whether by "..", an absolute path or a symbolic link. The paths of its
// operations are relative to it; all throw Error when they fail.
class Folder {
public:
    // It need not be there yet, and may itself be reached through links.
    explicit Folder(std::filesystem::path top) : top_(std::move(top)) {}

    struct Content {
        std::string bytes;
        Time changedAt;
    };
    // Nothing when there is no such file.
    std::optional<Content> Read(const std::filesystem::path& path) const;
    // Replaces the file atomically. Creates missing parent folders, accessible to their owner only.
    void Write(const std::filesystem::path& path, std::string_view content, mode_t mode) const;
    // A file that isn't there is no failure.
    void Remove(const std::filesystem::path& path) const;

private:
    File Open(const std::filesystem::path& path, int flags) const;

    std::filesystem::path top_;
};

}  // namespace base
