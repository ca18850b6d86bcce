#include "agents/loop/tool_context.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error.h"
#include "scripts/project_path.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

// Resolves the links of the part that exists: a new file below a linked folder lies where the link leads.
fs::path Canonical(const fs::path& path) {
    std::error_code failure;
    const fs::path resolved = fs::weakly_canonical(path.lexically_normal(), failure);
    return failure ? path.lexically_normal() : resolved;
}

}  // namespace

fs::path ToolContext::CheckPath(const std::string& path) const { return Check(path, {}); }
fs::path ToolContext::CheckReadPath(const std::string& path) const { return Check(path, extraReadDirs); }

fs::path ToolContext::Check(const std::string& path, const std::vector<std::string>& more) const {
    const fs::path start = workDir.empty() ? fs::current_path() : fs::path(workDir);
    const fs::path target =
        Canonical(projectDir.empty() ? start / path : scripts::ProjectPath(projectDir, path, start));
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

void ToolContext::EmitStep(const std::string& text, const std::string& tool) const {
    if (enableStepOutput && sink && !text.empty()) sink->OnStepMarkdown(stepMarkdown ? stepMarkdown(text) : text, tool);
}

void ToolContext::EmitToolResult(const std::string& title, const std::string& result, const std::string& error) const {
    if (sink) sink->OnToolResult(title, result, error);
}

}  // namespace agents
