/*
 * Keeps the tools by name in a sorted map whose nodes never move, so pointers from Get and views
 * from Names stay valid as long as the map does.
 */
#include "agents/loop/tools.h"

#include <algorithm>
#include <stdexcept>

namespace agents {

void Tools::Register(Tool tool) {
    if (tool.name.empty()) throw std::logic_error("kernel.Register: tool name is empty");
    if (!tool.run) throw std::logic_error("kernel.Register: tool " + tool.name + " has no Run handler");
    // Copied first, because the call below moves the tool, name included, and the error message
    // still needs it.
    const std::string name = tool.name;
    if (!tools_.emplace(name, std::move(tool)).second)
        throw std::logic_error("kernel.Register: duplicate tool name " + name);
}

const Tool* Tools::Get(std::string_view name) const {
    const auto found = tools_.find(name);
    return found == tools_.end() ? nullptr : &found->second;
}

std::vector<std::string_view> Tools::Names() const {
    std::vector<std::string_view> names;
    for (const auto& [name, tool] : tools_) names.emplace_back(name);
    return names;
}

// Unknown names are skipped: with a and b registered, {b, x, b, a} gives b, a.
std::vector<const Tool*> Tools::Resolve(const std::vector<std::string>& names) const {
    std::vector<const Tool*> found;
    for (const std::string& name : names)
        if (const Tool* const tool = Get(name); tool && std::ranges::find(found, tool) == found.end())
            found.push_back(tool);
    return found;
}

}  // namespace agents
