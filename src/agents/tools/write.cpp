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
    tools.Register({.name = "write",
                    .display = "write",
                    .description = "Write a file. Replaces what is there, and makes missing folders.",
                    .params = {{"path", true}, {"content", true}},
                    .sequential = true,
                    .run = write});
}

}  // namespace agents
