#include "agents/tools/files.h"

namespace agents {

void AddWrite(Tools& tools, const BuiltinServices& services) {
    const auto write = [services](const ToolContext& context, const ToolCall& call) {
        return RunOnFile({"write", "write"}, context, call, [&](const std::filesystem::path& path) {
            WithFileMutation(services, context, path,
                             [&] { WriteToolFile(path, call.Str("content"), FileMode::Usual); });
            return "Successfully wrote to " + path.native();
        });
    };
    tools.Register(
        {.name = "write",
         .display = "write",
         .description = "Write content to a file. Creates the file if it doesn't exist, overwrites if it does. "
                        "Automatically creates parent directories.",
         .params = {{"path", true, "", "Path to the file to write (relative or absolute)"},
                    {"content", true, "", "Content to write to the file"}},
         .guide = "Save code snippets with write under {{code_snippet_storage_path}}. Save generated images and other "
                  "files under {{file_storage_path}}.",
         .sequential = true,
         .run = write});
}

}  // namespace agents
