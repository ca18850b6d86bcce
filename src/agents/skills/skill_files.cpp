#include "agents/skills/skill_files.h"

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kMaxFile = 2 << 20;
// Of all files together, since they travel in one piece.
constexpr std::size_t kMaxTotal = 20 << 20;
constexpr std::size_t kMaxFiles = 10'000;

// Names no file when it is "" or leads out of the folder.
fs::path CleanPath(const std::string& sent) {
    std::string text(base::Trim(sent));
    boost::replace_all(text, "\\", "/");
    const fs::path path = fs::path(text).lexically_normal();
    if (path.is_absolute() || !path.has_filename() || path == "." || *path.begin() == "..") return {};
    return path;
}

}  // namespace

SkillFiles ReadSkillFiles(const base::Folder& folder, const fs::path& path) {
    SkillFiles read;
    std::vector<std::string> found;
    try {
        // It doesn't follow links.
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator(path)) {
            if (entry.symlink_status().type() == fs::file_type::directory) continue;
            if (found.size() == kMaxFiles) base::ThrowInvalid("it has too many files");
            const std::string name = entry.path().lexically_relative(path);
            (entry.symlink_status().type() == fs::file_type::regular ? found : read.skipped).push_back(name);
        }
    } catch (const fs::filesystem_error& error) {
        base::ThrowInternal(error.code().message());
    }
    std::ranges::sort(found);
    std::size_t total = 0;
    for (std::string& name : found) try {
            const auto content = folder.Read(name, kMaxFile);
            if (!content || total + content->bytes.size() > kMaxTotal) {
                read.skipped.push_back(std::move(name));
                continue;
            }
            total += content->bytes.size();
            const bool is_text = base::IsUtf8(content->bytes);
            read.files.push_back({.path = name,
                                  .text = is_text ? content->bytes : "",
                                  .base64 = is_text ? "" : base::Base64(content->bytes)});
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
            folder.Write(path, file.base64.empty() ? file.text : base::FromBase64(file.base64), 0644,
                         base::File::Durable::Later);
        } catch (const base::Error&) {
            skipped.push_back(file.path);
        }
    folder.Sync();
    std::ranges::sort(skipped);
    return skipped;
}

}  // namespace agents
