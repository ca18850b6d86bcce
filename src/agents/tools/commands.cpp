#include "agents/tools/commands.h"

#include "agents/tools/arguments.h"
#include "scripts/runner.h"

namespace agents {

namespace {

using Kind = scripts::Member::Reach;

Kind KindOf(const ToolContext& context) {
    if (!context.reach.mayWrite) return Kind::ReadingProject;
    return context.reach.staysInFolder ? Kind::Folder : Kind::Project;
}

}  // namespace

scripts::Command CommandFor(scripts::Runner& runner, const ToolContext& context, std::vector<std::string> arguments) {
    scripts::Paths readable(context.reach.readDirs.begin(), context.reach.readDirs.end());
    // A skill may be a single file, which programs get only with its folder.
    std::error_code gone;
    std::erase_if(readable, [&](const auto& path) { return !std::filesystem::is_directory(path, gone); });
    return runner.CommandForMember({.project = context.project,
                                    .user = context.user,
                                    .folder = context.reach.workDir,
                                    .reach = KindOf(context),
                                    .readable = std::move(readable),
                                    .closedFiles = context.reach.closedFiles},
                                   std::move(arguments));
}

std::chrono::seconds TimeoutOf(const ToolContext& context, const ToolCall& call) {
    // Where nobody watches, nobody ends a command that hangs, and whatever comes after it waits.
    constexpr std::chrono::hours kUnwatched{1};
    const std::chrono::seconds wanted = SecondsArg(call, "timeout");
    return wanted.count() == 0 && !context.isWatched ? kUnwatched : wanted;
}

}  // namespace agents
