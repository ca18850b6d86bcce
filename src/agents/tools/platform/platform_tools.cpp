#include "agents/tools/platform/platform_tools.h"

#include <algorithm>
#include <iterator>

#include "agents/tools/platform/platform_tool.h"

namespace agents {
namespace {

const std::vector<PlatformTool>& PlatformCatalogue() {
    static const std::vector<PlatformTool> catalogue = [] {
        std::vector<PlatformTool> all;
        for (const auto subject : {WorkflowTools, AgentTools, DataTableTools, CredentialTools, SnippetTools,
                                   VariableTools, ScheduledTaskTools, SkillTools, FormTools})
            std::ranges::move(subject(), std::back_inserter(all));
        return all;
    }();
    return catalogue;
}

}  // namespace

void AddPlatformTools(Tools& tools, const PlatformServices& services) {
    for (const PlatformTool& tool : PlatformCatalogue())
        tools.Register({.name = tool.name,
                        .display = tool.name,
                        .description = tool.description,
                        .params = tool.params,
                        .run = [&tool, services](ToolContext& context, const ToolCall& wanted) {
                            const PlatformCall call(services, context, wanted, tool.params);
                            ToolResult result;
                            result.argsSummary = call.ArgsJson();
                            try {
                                result.observation = tool.run(call);
                            } catch (const base::Error& error) {
                                result.observation = ErrorText(error.what());
                            }
                            context.EmitToolResult(tool.name, "");
                            return result;
                        }});
}

std::vector<std::string> PlatformToolsOf(std::string_view skill) {
    std::vector<std::string> names;
    for (const PlatformTool& tool : PlatformCatalogue())
        if (tool.skill == skill || (skill == kPlatformSkill && tool.skill == kFormSkill)) names.push_back(tool.name);
    return names;
}

}  // namespace agents
