/*
 * Writes the names of sub-agents as a plain JSON array and reads them back trimmed, without blank
 * ones.
 */
#include "agents/cards/agent_node.h"

#include "base/text/values.h"

namespace agents {

json::Value ToValue(const AgentNames& names) { return json::ToValue(names.names); }

void Read(const json::Value& value, AgentNames& names) {
    // Cleared first, so that null gives an empty list even when `names` was filled before.
    names.names.clear();
    if (value.is_null()) return;
    if (!value.is_array()) json::WrongType("a list", value);
    for (const json::Value& item : value.get_array()) {
        // Tested ahead of json::Read to say where owned agents belong.
        if (item.is_object())
            base::ThrowInvalid("subAgents only accepts agent names; owned agents belong in embeddedSubAgents");
        std::string name;
        try {
            json::Read(item, name);
        } catch (const base::Error& error) {
            base::ThrowInvalid(std::string("invalid subAgents entry: ") + error.what());
        }
        name = base::Trim(name);
        if (!name.empty()) names.names.push_back(std::move(name));
    }
}

}  // namespace agents
