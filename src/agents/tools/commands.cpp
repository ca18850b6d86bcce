#include "agents/tools/commands.h"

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
    return runner.CommandForMember({.project = context.project,
                                    .user = context.user,
                                    .folder = context.reach.workDir,
                                    .reach = KindOf(context),
                                    .readable = {context.reach.readDirs.begin(), context.reach.readDirs.end()},
                                    .closedFiles = context.reach.closedFiles},
                                   std::move(arguments));
}

}  // namespace agents
