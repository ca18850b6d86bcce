#include "agents/tools/commands.h"

#include "scripts/runner.h"

namespace agents {

namespace {

using Reach = scripts::Member::Reach;

Reach ReachOf(const ToolContext& context) {
    if (!context.mayWrite) return Reach::ReadingProject;
    return context.staysInFolder ? Reach::Folder : Reach::Project;
}

}  // namespace

scripts::Command CommandFor(scripts::Runner& runner, const ToolContext& context, std::vector<std::string> arguments) {
    return runner.CommandForMember({.project = context.project,
                                    .user = context.user,
                                    .folder = context.workDir,
                                    .reach = ReachOf(context),
                                    .readable = {context.extraReadDirs.begin(), context.extraReadDirs.end()},
                                    .closedFiles = context.closedFiles},
                                   std::move(arguments));
}

}  // namespace agents
