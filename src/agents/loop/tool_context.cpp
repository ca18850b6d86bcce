/*
 * Passes a run's steps and tool outcomes to its sink, if it has one; steps also need
 * enableStepOutput and a non-empty text.
 */
#include "agents/loop/tool_context.h"

namespace agents {

void ToolContext::EmitStep(const std::string& text, const std::string& tool) const {
    if (enableStepOutput && sink && !text.empty()) sink->OnStepMarkdown(stepMarkdown ? stepMarkdown(text) : text, tool);
}

void ToolContext::EmitToolResult(const std::string& title, const std::string& result, const std::string& error) const {
    if (sink) sink->OnToolResult(title, result, error);
}

}  // namespace agents
