#include "agents/cards/selections.h"

#include "base/json/json.h"

namespace agents {
namespace {

template <class T>
T ParseList(std::string_view text) {
    try {
        return json::To<T>(json::Parse(text));
    } catch (const base::Error&) {
        return {};
    }
}

}  // namespace

std::vector<std::int64_t> ParseInt64Array(std::string_view text) { return ParseList<std::vector<std::int64_t>>(text); }
std::vector<std::string> ParseJSONStringArray(std::string_view text) {
    return ParseList<std::vector<std::string>>(text);
}

MCPSelection ParseMCPSelection(std::string_view text) {
    MCPSelection selection;
    for (const json::Value& entry : ParseList<json::Array>(text)) {
        if (!entry.is_array()) continue;
        for (const json::Value& item : entry.get_array()) {
            if (item.is_int64()) selection.tools.push_back(item.get_int64());
            if (const auto* const name = item.if_string(); name && std::string_view(*name).starts_with(kExternal))
                selection.servers.emplace_back(std::string_view(*name).substr(kExternal.size()));
        }
    }
    return selection;
}

}  // namespace agents
