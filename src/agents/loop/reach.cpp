#include "agents/loop/reach.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/error.h"
#include "base/files/paths.h"
#include "base/files/seen_path.h"
#include "scripts/project_path.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

// Resolves the links of the part that exists: a new file below a linked folder lies where the link leads. Models don't
// see how the accents of a name are written.
fs::path Canonical(const fs::path& path) {
    std::error_code failure;
    const fs::path found = base::FindSeen("/", path.lexically_normal());
    const fs::path resolved = fs::weakly_canonical(found, failure);
    return failure ? found : resolved;
}

bool Exists(const fs::path& path) {
    std::error_code unreadable;
    return fs::exists(path, unreadable);
}

void CheckAmong(const std::optional<std::vector<std::int64_t>>& allowed, std::int64_t id, const char* kind) {
    if (!allowed || std::ranges::find(*allowed, id) != allowed->end()) return;
    if (allowed->empty()) base::ThrowInvalid(fmt::format("there is no {} that you may use", kind));
    base::ThrowInvalid(
        fmt::format("the {} {} is none of those that you may use: {}", kind, id, fmt::join(*allowed, ", ")));
}

}  // namespace

fs::path Reach::CheckPath(const std::string& path) const { return Check(path, workDir, {}); }
fs::path Reach::CheckReadPath(const std::string& path) const { return Find(path, readDirs); }
fs::path Reach::CheckSendPath(const std::string& path) const {
    return Find(path, sharedDir.empty() ? std::vector<std::string>() : std::vector{sharedDir});
}

fs::path Reach::Find(const std::string& path, const std::vector<std::string>& more) const {
    fs::path own = Check(path, workDir, more);
    if (sharedDir.empty() || fs::path(path).is_absolute() || Exists(own)) return own;
    fs::path shared = Check(path, sharedDir, more);
    return Exists(shared) ? shared : own;
}

fs::path Reach::Check(const std::string& path, const std::string& start, const std::vector<std::string>& more) const {
    const fs::path from = start.empty() ? fs::current_path() : fs::path(start);
    const fs::path target = Canonical(projectDir.empty() ? from / path : scripts::ProjectPath(projectDir, path, from));
    // System calls would open the path before the zero byte.
    const bool has_zero = path.find('\0') != path.npos;
    // A save, or one that was cut off, has a file beside them whose name begins in the same way.
    const bool is_closed = std::ranges::any_of(
        closedFiles, [&](const fs::path& file) { return target.native().starts_with(Canonical(file).native()); });
    const bool is_open =
        workDir.empty() || base::IsWithin(workDir, target) ||
        std::ranges::any_of(more, [&](const std::string& folder) { return base::IsWithin(folder, target); });
    if (is_open && !is_closed && !has_zero) return target;
    base::ThrowInternal(
        fmt::format("path '{}' is outside the working directory '{}'. All file operations must be "
                    "performed within the working directory",
                    path, workDir));
}

void Reach::CheckWorkflow(std::int64_t id) const { CheckAmong(workflows, id, "workflow"); }
void Reach::CheckKnowledge(std::int64_t id) const { CheckAmong(knowledges, id, "knowledge base"); }

}  // namespace agents
