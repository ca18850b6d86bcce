#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "agents/tools/platform/platform_call.h"

// The form of the table of platform tools. Each subject has its rows in a file of its own.
namespace agents {

inline constexpr std::string_view kWorkflowSkill = "workflow";
inline constexpr std::string_view kPlatformSkill = "platform";
inline constexpr std::string_view kFormSkill = "form";

struct PlatformTool {
    std::string_view skill;  // by which a card gets the tool
    std::string name;
    std::string description;
    std::vector<Param> params;
    std::function<std::string(const PlatformCall&)> run;  // returns what the model reads
};

inline constexpr const char* kNumber = "number";
inline constexpr const char* kBoolean = "boolean";
inline constexpr const char* kObject = "object";
inline constexpr const char* kArray = "array";

inline Param Needs(const char* name, const char* description = "", const char* type = "") {
    return {name, true, type, description};
}
inline Param Takes(const char* name, const char* description = "", const char* type = "") {
    return {name, false, type, description};
}

// The description of a tool that destroys something. Where nobody can be asked, the task itself must call for it.
inline std::string AfterConfirmation(std::string what) {
    return what.append("{{#requires ask_followup_question}} Only after the user has confirmed it.{{/requires}}");
}

std::vector<PlatformTool> WorkflowTools();
std::vector<PlatformTool> AgentTools();
std::vector<PlatformTool> DataTableTools();
std::vector<PlatformTool> KnowledgeBaseTools();
std::vector<PlatformTool> CredentialTools();
std::vector<PlatformTool> SnippetTools();
std::vector<PlatformTool> VariableTools();
std::vector<PlatformTool> ScheduledTaskTools();
std::vector<PlatformTool> SkillTools();
std::vector<PlatformTool> FormTools();

}  // namespace agents
