#include <fmt/format.h>

#include "agents/tools/arguments.h"
#include "agents/tools/files.h"
#include "base/error.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

// Returns what the model reads of it.
std::string Send(const ToolContext& context, const fs::path& path, const std::string& named) {
    std::error_code failure;
    const fs::file_status status = fs::status(path, failure);
    if (!fs::exists(status)) {
        if (status.type() == fs::file_type::not_found) base::ThrowInternal("file not found: " + named);
        base::ThrowInternal("failed to access file: " + failure.message());
    }
    if (fs::is_directory(status)) base::ThrowInternal("path is a directory, not a file: " + named);
    if (!fs::is_regular_file(status)) base::ThrowInternal("path is not a regular file: " + named);
    const std::uintmax_t size = fs::file_size(path, failure);
    if (!context.fileSender) base::ThrowInternal("send_local_file is not supported in this context");
    context.fileSender(path);
    return fmt::format("File sent successfully.\n- File: {}\n- Size: {} bytes", path.filename().native(),
                       failure ? 0 : size);
}

ToolResult SendLocalFile(const ToolContext& context, const ToolCall& call) {
    constexpr const char* kTitle = "Send Local File";
    const std::string named = NormalizeToolPath(call.Str("path"));
    fs::path path;
    try {
        path = context.CheckPath(named);
    } catch (const base::Error& refusal) {
        context.EmitToolResult(kTitle, named, refusal.what());
        return {.observation = std::string("The send_local_file operation was blocked: ") + refusal.what()};
    }
    std::string output;
    std::string error;
    try {
        output = Send(context, path, named);
    } catch (const base::Error& failure) {
        error = failure.what();
        output = "Failed to send file: " + error;
    }
    context.EmitToolResult(kTitle, "", error);
    return {.observation = fmt::format("The send_local_file tool is executed.\nOutput:\n{}\nError: {}", output,
                                       error.empty() ? "<nil>" : error)};
}

}  // namespace

void AddSendLocalFile(Tools& tools, const BuiltinServices&) {
    tools.Register({.name = "send_local_file",
                    .display = "Send Local File",
                    .description = "Send a local file to the user. Use this when you need to deliver a file that "
                                   "exists on the local system.",
                    .params = {{"path", true, "",
                                "The path of the file to send (relative to the current working directory "
                                "{{current_path}})"}},
                    .run = SendLocalFile});
}

}  // namespace agents
