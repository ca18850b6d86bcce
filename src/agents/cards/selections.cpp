/*
 * Reads and extends the lists that a card keeps as JSON texts. ParseMCPSelection and
 * CheckMCPSelection both rely on AddChoices, so an entry passes the check just when reading it
 * would yield a tool or a server.
 */
#include "agents/cards/selections.h"

#include <algorithm>

namespace agents {
namespace {

template <class T>
T ParseList(std::string_view text) {
    // It is all or nothing: one element that json::To refuses empties the whole list.
    try {
        return json::To<T>(json::Parse(text));
    } catch (const base::Error&) {
        return {};
    }
}

// From one entry of a selection. Whatever else it holds only leads there.
void AddChoices(const json::Value& entry, MCPSelection& selection) {
    if (!entry.is_array()) return;
    // Lists further inside aren't entered. ["7", 12] yields tool 12, and ["external#ab"] yields
    // server "ab".
    for (const json::Value& item : entry.get_array()) {
        if (item.is_int64()) selection.tools.push_back(item.get_int64());
        if (const auto* const name = item.if_string(); name && std::string_view(*name).starts_with(kExternal))
            selection.servers.emplace_back(std::string_view(*name).substr(kExternal.size()));
    }
}

}  // namespace

std::vector<std::int64_t> ParseInt64Array(std::string_view text) { return ParseList<std::vector<std::int64_t>>(text); }
std::vector<std::string> ParseJSONStringArray(std::string_view text) {
    return ParseList<std::vector<std::string>>(text);
}

MCPSelection ParseMCPSelection(std::string_view text) {
    MCPSelection selection;
    for (const json::Value& entry : ParseList<json::Array>(text)) AddChoices(entry, selection);
    return selection;
}

void CheckMCPSelection(const json::Value& selection) {
    const auto chooses_nothing = [](const json::Value& entry) {
        MCPSelection found;
        AddChoices(entry, found);
        return found.tools.empty() && found.servers.empty();
    };
    // An empty list passes, but [[12], []] doesn't because of its second entry.
    if (!selection.is_array() || std::ranges::any_of(selection.get_array(), chooses_nothing))
        base::ThrowInvalid(
            "mcpTools must be a list of lists such as [[12], [\"external#ID\"]], each with the id of a workflow's tool "
            "or "
            "of an MCP server");
}

std::string WithExternalServers(std::string_view text, const std::vector<std::string>& ids) {
    auto list = ParseList<json::Array>(text);
    // Each id becomes a path of its own: "[[12]]" with "ab" gives [[12],["external#ab"]]. Ids that
    // are already there are added again.
    for (const std::string& id : ids) list.push_back(json::Array{json::Value(std::string(kExternal) + id)});
    return json::Text(json::Value(std::move(list)));
}

}  // namespace agents
