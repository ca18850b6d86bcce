#include "agents/tools/commands.h"

#include "scripts/runner.h"

namespace agents {

scripts::Command CommandFor(scripts::Runner& runner, const ToolContext& context, std::vector<std::string> arguments) {
    return runner.CommandForMember({.project = context.project,
                                    .user = context.user,
                                    .folder = context.workDir,
                                    .mayWrite = context.mayWrite,
                                    .closedFiles = context.closedFiles},
                                   std::move(arguments));
}

}  // namespace agents
