/*
 * Turns a skill's folder into a list of files that can travel as JSON, and writes such a list
 * back. Reading first walks the whole tree to collect paths, then sorts them and opens one after
 * the other, so the limits on size apply in the order of the paths. In both directions a file that
 * fails with a base::Error is put on the list of skipped paths and the rest go on.
 */
#include "agents/skills/skill_files.h"

#include <sys/stat.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

// Measured on the bytes of the file; as Base64 they take a third more.
constexpr std::size_t kMaxFile = 2 << 20;
// Of all files together, since they travel in one piece.
constexpr std::size_t kMaxTotal = 20 << 20;
constexpr std::size_t kMaxEntries = 10'000;

// Names no file when it is "" or leads out of the folder.
fs::path CleanPath(const std::string& sent) {
    // "docs\..\SKILL.md" becomes "SKILL.md", while "a/../../b" becomes "../b" and is refused.
    // Looking at the first part is enough, because the normal form of a relative path has ".."
    // only at its beginning. "docs/" is refused for having no file name.
    std::string text(base::Trim(sent));
    boost::replace_all(text, "\\", "/");
    const fs::path path = fs::path(text).lexically_normal();
    if (path.is_absolute() || !path.has_filename() || path == "." || *path.begin() == "..") return {};
    return path;
}

bool IsExecutable(const base::File& file) {
    // Asks the open file and not its path, so the answer belongs to the same file whose bytes are
    // read.
    struct stat status = {};
    return ::fstat(file.Number(), &status) == 0 && (status.st_mode & S_IXUSR) != 0;
}

}  // namespace

SkillFiles ReadSkillFiles(const base::Folder& folder) {
    SkillFiles read;
    std::vector<std::string> found;
    std::size_t entries = 0;
    // A stack of folders still to be listed, beginning with the skill's own.
    for (std::vector<fs::path> folders{""}; !folders.empty();) {
        const fs::path path = std::move(folders.back());
        folders.pop_back();
        const auto listing = folder.ListFirst(path, kMaxEntries).value_or(base::Folder::Listing());
        // The sum runs over all folders and includes subfolders and links. Too many entries end
        // the whole reading, unlike a file that is too large.
        if ((entries += listing.total) > kMaxEntries) base::ThrowInvalid("it has too many files");
        for (const auto& entry : listing.first) {
            // Links are neither followed nor read, so the walk can't go in circles or leave the
            // folder through one.
            if (entry.isFolder && !entry.isLink) folders.push_back(path / entry.name);
            else (entry.isLink ? read.skipped : found).push_back(path / entry.name);
        }
    }
    std::ranges::sort(found);
    std::size_t total = 0;
    for (std::string& name : found) try {
            const auto file = folder.Open(name);
            // Sizes are checked before reading. A skipped file adds nothing to the total, so a
            // smaller one after it may still fit.
            if (!file || file->size > kMaxFile || total + file->size > kMaxTotal) {
                read.skipped.push_back(std::move(name));
                continue;
            }
            const std::string bytes = file->Read();
            total += bytes.size();
            const bool is_text = base::IsUtf8(bytes);
            read.files.push_back({.path = name,
                                  .text = is_text ? bytes : "",
                                  .base64 = is_text ? "" : base::Base64(bytes),
                                  .executable = IsExecutable(file->file)});
        } catch (const base::Error&) {
            read.skipped.push_back(name);
        }
    std::ranges::sort(read.skipped);
    return read;
}

std::vector<std::string> WriteSkillFiles(const base::Folder& folder, const std::vector<SkillFile>& files) {
    folder.Make("", 0755);
    std::vector<std::string> skipped;
    for (const SkillFile& file : files) try {
            const fs::path path = CleanPath(file.path);
            if (path.empty()) base::ThrowInvalid("no path");
            // With both fields set, `base64` wins; with both empty, an empty file is written.
            folder.Write(path, file.base64.empty() ? file.text : base::FromBase64(file.base64),
                         file.executable ? 0755 : 0644, base::File::Durable::Later);
        } catch (const base::Error&) {
            skipped.push_back(file.path);
        }
    folder.Sync();
    std::ranges::sort(skipped);
    return skipped;
}

}  // namespace agents
