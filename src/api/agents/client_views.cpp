#include "api/agents/client_views.h"

#include <algorithm>

#include "agents/goal/goal_folder.h"
#include "agents/tools/platform/secrets.h"
#include "agents/transcripts/transcript.h"
#include "api/agents/workflow_preview.h"
#include "base/json/front.h"
#include "base/text/values.h"

namespace api {
namespace {

constexpr std::string_view kData = "[Data retrieved successfully, content omitted for display]";
constexpr std::string_view kWorkflow = R"({"workflow_json":"[Workflow JSON omitted for display]"})";
constexpr std::string_view kArguments = R"({"args":"[Tool arguments omitted for display]"})";
constexpr std::string_view kInternal = "`[Internal data omitted for display]`";
constexpr std::size_t kMaxShown = 5000;
// Members of workflows and of runs.
constexpr std::string_view kBulk[] = {"\"apps\"", "\"instId\"", "\"runtime\"", "\"parameters\""};

// How the results of some tools end that have succeeded. People take it for a failure.
std::string_view WithoutNoError(std::string_view result) {
    for (const std::string_view end : {"\nError:<nil>", "\nError: <nil>"})
        if (result.ends_with(end)) result.remove_suffix(end.size());
    return result;
}

bool HasBulk(std::string_view text) {
    return text.size() > kMaxShown &&
           std::ranges::any_of(kBulk, [&](std::string_view mark) { return text.find(mark) != text.npos; });
}

bool IsOmitted(std::string_view arguments) {
    if (arguments.find("[Workflow JSON omitted for display]") != arguments.npos ||
        arguments.find("\"workflowPreview\"") != arguments.npos)
        return false;
    return arguments.find("workflow_json") != arguments.npos || HasBulk(arguments);
}

// One call of a tool, in a row or an event.
struct Shown {
    std::string arguments;
    std::string result;

    Shown(std::string_view tool, std::string_view given, std::string_view returned)
        : arguments(given), result(WithoutNoError(returned)) {
        if (tool == "get_workflow" || tool == "get_execution") result = kData;
        if (tool == "create_workflow" || tool == "modify_workflow")
            arguments = PreviewWorkflow(tool, given, returned).value_or(std::string(kWorkflow));
        if (IsOmitted(arguments)) arguments = kArguments;
        if (HasBulk(result)) result = kData;
    }

    // Whether a preview or a remark stands in the place of arguments that are too large or secret.
    bool HasSummary() const {
        constexpr std::string_view kMarks[] = {"workflowPreview", "omitted for display", agents::kRedacted};
        return std::ranges::any_of(kMarks, [&](std::string_view mark) { return arguments.find(mark) != mark.npos; });
    }
};

// Whether this is a workflow document, which a run is, too, or something around one.
bool HoldsWorkflow(const json::Value& value) {
    if (const json::Array* const list = value.if_array()) return std::ranges::any_of(*list, HoldsWorkflow);
    const json::Object* const object = value.if_object();
    if (!object) return false;
    const auto is_node = [](const json::Value& node) {
        return node.is_object() && node.get_object().contains("instId");
    };
    if (const json::Value* const nodes = object->if_contains("apps");
        nodes && nodes->is_array() && std::ranges::any_of(nodes->get_array(), is_node))
        return true;
    // The tools that write workflows take them as a text.
    if (const json::Value* const text = object->if_contains("workflow_json"); text && text->is_string())
        if (const auto written = json::ParseFront(base::Trim(text->get_string()))) return HoldsWorkflow(written->value);
    return std::ranges::any_of(*object, [](const auto& member) { return HoldsWorkflow(member.value()); });
}

// Takes the white space and the marks of a code block off what stands before and behind data.
void DropFence(std::string_view& before, std::string_view& behind) {
    before = before.substr(0, before.find_last_not_of(" \t\r\n") + 1);
    behind.remove_prefix(std::min(behind.find_first_not_of(" \t\r\n"), behind.size()));
    const std::size_t opening = before.rfind("```");
    if (!behind.starts_with("```") || opening == before.npos || before.find('\n', opening) != before.npos) return;
    before = before.substr(0, opening);
    before = before.substr(0, before.find_last_not_of(" \t\r\n") + 1);
    behind.remove_prefix(3);
    behind.remove_prefix(std::min(behind.find_first_not_of(" \t\r\n"), behind.size()));
}

std::string_view TextIn(const json::Object& object, std::string_view key) {
    const json::Value* const value = object.if_contains(key);
    return value && value->is_string() ? std::string_view(value->get_string()) : std::string_view();
}

std::string_view ToolIn(const json::Object& object) {
    const std::string_view key = TextIn(object, "toolKey");
    return key.empty() ? TextIn(object, "toolName") : key;
}

// What a sub-agent has done stands in the metadata of its call.
void ShowChildren(json::Object& metadata) {
    json::Value* const children = metadata.if_contains("children");
    if (!children || !children->is_array()) return;
    for (json::Value& child : children->get_array()) {
        if (!child.is_object()) continue;
        json::Object& call = child.get_object();
        const Shown shown(ToolIn(call), TextIn(call, "toolArgs"), TextIn(call, "result"));
        if (shown.arguments != TextIn(call, "toolArgs")) call["toolArgs"] = shown.arguments;
        if (shown.result != TextIn(call, "result")) call["result"] = shown.result;
    }
}

// Tells what pages would otherwise have to look for in the texts of a call.
void Mark(json::Object& call, const Shown& shown) {
    if (shown.HasSummary()) call["hasSummary"] = true;
    if (const std::string goal = agents::FindGoalDir(shown.arguments + " " + shown.result); !goal.empty())
        call["goal"] = goal;
}

// The arguments of a tool's row may be shortened, those of its call aren't.
void MarkCalls(json::Object& metadata) {
    json::Value* const calls = metadata.if_contains("tool_calls");
    if (!calls || !calls->is_array()) return;
    for (json::Value& call : calls->get_array()) {
        if (!call.is_object()) continue;
        call.get_object().erase("written");  // the arguments once more, for the model's provider
        if (const std::string goal = agents::FindGoalDir(json::Text(call)); !goal.empty())
            call.get_object()["goal"] = goal;
    }
}

json::Object MetadataOf(const agents::AgentMessage& message) {
    try {
        json::Value value = json::Parse(message.metadata);
        if (value.is_object()) return std::move(value.get_object());
    } catch (const base::Error&) {
        // Older rows have none.
    }
    return {};
}

void ShowCall(agents::AgentMessage& message, json::Object& metadata) {
    const Shown shown(message.toolName, message.toolArgs, message.toolResult);
    message.toolArgs = shown.arguments;
    if (shown.result != message.toolResult) message.content = shown.result;
    message.toolResult = shown.result;
    ShowChildren(metadata);
    Mark(metadata, shown);
}

}  // namespace

void ShowMessage(agents::AgentMessage& message) {
    message.raw.clear();
    json::Object metadata = MetadataOf(message);
    if (message.role == "assistant") {
        // Only the text of older rows tells.
        if (message.content == agents::kStoppedNote) metadata["status"] = "stopped";
        message.content = ShownAnswer(message.content);
        MarkCalls(metadata);
    }
    if (message.role == "tool") ShowCall(message, metadata);
    if (!metadata.empty()) message.metadata = json::Text(metadata, json::Escape::Html);
}

void ShowEvent(std::string_view event, json::Object& payload) {
    const bool has_result = event == "tool_call" || event == "subagent_tool_call";
    if (!has_result && event != "tool_start" && event != "subagent_tool_start") return;
    const Shown shown(ToolIn(payload), TextIn(payload, "toolArgs"), TextIn(payload, "result"));
    payload["toolArgs"] = shown.arguments;
    if (has_result) payload["result"] = shown.result;
    Mark(payload, shown);
}

std::string ShownAnswer(std::string_view text) {
    std::string shown;
    for (std::size_t at = 0; (at = text.find_first_of("{[", at)) != text.npos;) {
        std::size_t too_deep = 0;
        const auto data = json::ParseFront(text.substr(at), &too_deep);
        if (!data) {
            at += std::max<std::size_t>(too_deep, 1);
        } else if (!HoldsWorkflow(data->value)) {
            at += data->length;
        } else {
            std::string_view before = text.substr(0, at);
            text.remove_prefix(at + data->length);
            at = 0;
            DropFence(before, text);
            shown.append(before).append(before.empty() ? "" : "\n\n").append(kInternal);
            if (!text.empty()) shown += "\n\n";
        }
    }
    return shown.append(text);
}

}  // namespace api
