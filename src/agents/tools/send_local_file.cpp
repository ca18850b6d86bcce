/*
 * Registers the tool that hands a local file to the user through the context's fileSender.
 * SendLocalFile has the path checked first, and Send then opens and delivers what the check
 * returned. A refused path ends the call early as "blocked", while a later failure is reported as
 * an executed call with an error.
 */
#include <fmt/format.h>

#include "agents/tools/arguments.h"
#include "agents/tools/files.h"
#include "base/error.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

// Returns what the model reads of it.
std::string Send(const ToolContext& context, const fs::path& path, const std::string& named) {
    std::error_code missing;
    // The error code keeps a missing path from throwing here. It counts as no directory, and the
    // opening below reports it.
    if (fs::is_directory(path, missing)) base::ThrowInternal("path is a directory, not a file: " + named);
    // What is open now is sent, whatever somebody puts in its place meanwhile.
    auto file = OpenToolFile(path);
    if (!file) base::ThrowInternal("file not found: " + named);
    if (!context.fileSender) base::ThrowInternal("send_local_file is not supported in this context");
    // Taken now because the file is moved away in the next step.
    const std::uint64_t size = file->size;
    context.fileSender({.name = path.filename(), .content = *std::move(file)});
    return fmt::format("File sent successfully.\n- File: {}\n- Size: {} bytes", path.filename().native(), size);
}

ToolResult SendLocalFile(const ToolContext& context, const ToolCall& call) {
    constexpr const char* kTitle = "Send Local File";
    // This spelling goes into the check and the messages; the file is opened by the path that the
    // check returns.
    const std::string named = NormalizeToolPath(call.Str("path"));
    fs::path path;
    try {
        path = context.reach.CheckSendPath(named);
    } catch (const base::Error& refusal) {
        context.EmitToolResult(kTitle, named, refusal.what());
        return {.observation = std::string("The send_local_file operation was blocked: ") + refusal.what(),
                .hasFailed = true};
    }
    std::string output;
    std::string error;
    try {
        output = Send(context, path, named);
    } catch (const base::Error& failure) {
        error = failure.what();
        // The observation thus carries the reason twice, under Output and under Error.
        output = "Failed to send file: " + error;
    }
    context.EmitToolResult(kTitle, "", error);
    return {.observation = fmt::format("The send_local_file tool is executed.\nOutput:\n{}\nError: {}", output,
                                       error.empty() ? "<nil>" : error),
            .hasFailed = !error.empty()};
}

}  // namespace

// The handler needs only its context and the call, so the services go unused.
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
