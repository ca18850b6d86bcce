/*
 * Joins the tool lists of the subjects into one catalogue, registers each entry with the agent's
 * loop, and tells which names go with a skill. A registered tool wraps the model's arguments in a
 * PlatformCall and runs the subject's function; its answer then passes through Explained, which
 * shortens refusals, and IsFailure, which decides how the result is marked. The catalogue is built
 * once and stays unchanged, because the registered functions refer to its entries.
 */
#include "agents/tools/platform/platform_tools.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "agents/tools/platform/platform_tool.h"

namespace agents {
namespace {

// Static, since the functions that AddPlatformTools registers keep references to these elements.
// The order of the subjects below is also the order of the names that PlatformToolsOf returns.
const std::vector<PlatformTool>& PlatformCatalogue() {
    static const std::vector<PlatformTool> catalogue = [] {
        std::vector<PlatformTool> all;
        for (const auto subject : {WorkflowTools, AgentTools, DataTableTools, KnowledgeBaseTools, CredentialTools,
                                   SnippetTools, VariableTools, ScheduledTaskTools, SkillTools, FormTools})
            std::ranges::move(subject(), std::back_inserter(all));
        return all;
    }();
    return catalogue;
}

// "there is nothing with the id 7 in this project". A document, which the model has just written, would tell it
// nothing.
std::string NothingWith(const PlatformTool& tool, const PlatformCall& call) {
    // The first required argument with a plain value names the thing: {"id": 7} gives "the id 7".
    // With modify_workflow the value begins with a brace, so the general sentence is used.
    for (const Param& param : tool.params)
        if (const std::string& value = call.Text(param.name);
            param.required && !value.empty() && !value.starts_with('{'))
            return fmt::format("there is nothing with the {} {} in this project", param.name, value);
    return "what you look for isn't in this project";
}

// A refusal without what only pages need. People see what they have chosen, but a model has to be told what is missing.
std::string Explained(std::string answer, const PlatformTool& tool, const PlatformCall& call) try {
    // Answers that don't begin this way leave here byte for byte; only a refusal is parsed and
    // written anew.
    if (!answer.starts_with(R"({"response":{"error":{)")) return answer;
    json::Value envelope = json::Parse(answer);
    json::Object& error = envelope.at("response").at("error").as_object();
    error.erase("text");
    if (error["message"] == json::Value(base::codes::kNotExist)) error["message"] = NothingWith(tool, call);
    return json::Text(envelope);
} catch (const base::Error&) {
    return answer;  // a workflow may answer anything
}

// Whether the server has refused the request, or the run that the tool has started has failed.
bool IsFailure(const std::string& tool, const std::string& answer) {
    try {
        const json::Value envelope = json::Parse(answer);
        const json::Object* const members = envelope.if_object();
        const json::Value* const response = members ? members->if_contains("response") : nullptr;
        const json::Object* const fields = response ? response->if_object() : nullptr;
        if (!fields) return false;
        const json::Value* const error = fields->if_contains("error");
        // A failed run counts only for the tool that started it. When get_execution reads the same
        // status, the reading itself has succeeded.
        const json::Value* const status = tool == "execute_workflow" ? fields->if_contains("status") : nullptr;
        return (error && error->is_object()) || (status && *status == "error");
    } catch (const base::Error&) {
        return false;
    }
}

}  // namespace

// The lambda copies `services`, but its members are references: each call sees the present value
// of the ServerApi pointer, and what they refer to must outlive the tools.
void AddPlatformTools(Tools& tools, const PlatformServices& services) {
    for (const PlatformTool& tool : PlatformCatalogue())
        tools.Register({.name = tool.name,
                        .display = tool.name,
                        .description = tool.description,
                        .params = tool.params,
                        .requires_ = {"ask_followup_question", "get_execution"},
                        .run = [&tool, services](ToolContext& context, const ToolCall& wanted) {
                            const PlatformCall call(services, context, wanted, tool.params);
                            ToolResult result;
                            result.argsSummary = call.ArgsJson();
                            try {
                                result.observation = Explained(tool.run(call), tool, call);
                                result.hasFailed = IsFailure(tool.name, result.observation);
                            } catch (const base::Error& error) {
                                result.observation = ErrorText(error.what());
                                // Set by hand, since IsFailure looks only below "response" and
                                // wouldn't recognise the text of ErrorText.
                                result.hasFailed = true;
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
