#pragma once

#include <sys/types.h>

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "agents/loop/tool_context.h"
#include "agents/tools/builtin_tools.h"

// The files on which tools work. Their paths are those that ToolContext returns: no link that somebody puts on the way
// meanwhile is followed.
namespace agents {

// Nothing when there is no such file. Throws Error with the reason when it can't be opened or is no regular file.
std::optional<base::Folder::PlainFile> OpenToolFile(const std::filesystem::path& path);
// The same for its content, of at most 20 MB.
std::optional<std::string> ReadToolFile(const std::filesystem::path& path);

// Replaces the file, whose reader sees its old or its new content. Makes missing folders. With `Keep`, a file that is
// there keeps its mode. Throws Error with the reason.
enum class FileMode { Usual, Keep };
void WriteToolFile(const std::filesystem::path& path, std::string_view content, FileMode mode);

// For work that reads a file and then writes it: nobody else does so meanwhile, on any server. Throws Error when the
// run is stopped before.
void WithFileMutation(const BuiltinServices& services, const ToolContext& context, const std::filesystem::path& path,
                      const std::function<void()>& work);

// How a tool that works on one file, the argument "path", presents itself.
struct FileTool {
    const char* title;
    const char* operation;
    bool changesFiles = true;
};
// Calls `work` with the path, if the tool may use it. What it returns, or the text of its Error, is for the model.
ToolResult RunOnFile(const FileTool& tool, const ToolContext& context, const ToolCall& call,
                     const std::function<std::string(const std::filesystem::path& path)>& work);

}  // namespace agents
