/*
 * Works out which tools a run has and describes them to the model. ResolveTools gathers the tools
 * for the prompt, CallableTools extends that list, and ToolSchemas turns the result into schemas
 * whose texts Env::Fill completes.
 */
#include "agents/loop/profile.h"

#include <algorithm>

namespace agents {
namespace {

void AddOnce(std::vector<const Tool*>& tools, const Tool* tool) {
    // The first tool of a name wins, so the order in which callers add them is a ranking. A null
    // pointer is skipped, which lets them pass on the result of a lookup unchecked.
    if (tool && std::ranges::find(tools, tool->name, &Tool::name) == tools.end()) tools.push_back(tool);
}

ai::ToolSchema SchemaOf(const Tool& tool, const std::vector<const Tool*>& enabled, const Env& env) {
    json::Object properties;
    json::Array required;
    for (const Param& param : tool.params) {
        json::Object schema{{"type", param.type.empty() ? "string" : param.type}};
        if (const std::string text = env.Fill(param.description); !text.empty()) schema.emplace("description", text);
        properties.insert_or_assign(param.name, std::move(schema));
        if (param.required) required.emplace_back(param.name);
    }
    json::Object parameters{{"type", "object"}, {"properties", std::move(properties)}};
    if (!required.empty()) parameters.emplace("required", std::move(required));
    // The conditional parts are settled first, so placeholders are filled only in the text that
    // remains.
    return {tool.name, env.Fill(ApplyRequires(tool.description, tool, enabled)), std::move(parameters)};
}

}  // namespace

std::string Env::Fill(std::string_view text) const {
    const auto or_else = [](const std::string& one, const std::string& other) { return one.empty() ? other : one; };
    const std::pair<std::string_view, std::string> values[] = {
        {"{{current_path}}", or_else(workDir, homeDir)},
        {"{{code_snippet_storage_path}}", or_else(workDir, codeSnippetPath)},
        {"{{file_storage_path}}", or_else(workDir, fileStoragePath)},
        {"{{language}}", language}};
    std::string filled;
    // Only the rest of `text` is searched, never `filled`, so a value that itself contains
    // "{{language}}" goes in as it stands.
    for (std::size_t at = 0; (at = text.find("{{")) != text.npos;) {
        filled += text.substr(0, at);
        text.remove_prefix(at);
        const auto value = std::ranges::find_if(values, [&](const auto& one) { return text.starts_with(one.first); });
        const bool is_known = value != std::end(values);
        // At unknown braces just one character is copied, as a placeholder may begin at the next:
        // with the language "en", "{{{language}}" becomes "{en".
        filled += is_known ? std::string_view(value->second) : text.substr(0, 1);
        text.remove_prefix(is_known ? value->first.size() : 1);
    }
    return filled.append(text);
}

std::vector<const Tool*> Profile::ResolveTools(const Tools& all) const {
    std::vector<const Tool*> found;
    for (const std::string* name : {&protocol.completion, &protocol.endSession, &protocol.askUser})
        AddOnce(found, all.Get(*name));
    // These pointers lead into `inlineTools`, so the result must not outlive the profile or a
    // change of that vector.
    for (const Tool& tool : inlineTools) AddOnce(found, &tool);
    for (const Tool* tool : all.Resolve(tools)) AddOnce(found, tool);
    return found;
}

std::vector<const Tool*> Profile::CallableTools(const Tools& all) const {
    std::vector<const Tool*> found = ResolveTools(all);
    for (const Tool* tool : all.Resolve(parseOnly)) AddOnce(found, tool);
    return found;
}

const Tool* Profile::FindTool(const Tools& all, std::string_view name) const {
    const auto found = std::ranges::find(inlineTools, name, &Tool::name);
    return found != inlineTools.end() ? &*found : all.Get(name);
}

std::vector<ai::ToolSchema> Profile::ToolSchemas(const Tools& all) const {
    std::vector<ai::ToolSchema> schemas;
    const std::vector<const Tool*> callable = CallableTools(all);
    // The whole callable list counts as enabled here, so a description may also refer to tools
    // from `parseOnly`.
    for (const Tool* tool : callable) schemas.push_back(SchemaOf(*tool, callable, env));
    return schemas;
}

}  // namespace agents
