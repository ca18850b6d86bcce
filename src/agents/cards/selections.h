#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

// The lists in the texts of a card. A blank or broken text is an empty one.
namespace agents {

std::vector<std::int64_t> ParseInt64Array(std::string_view text);
std::vector<std::string> ParseJSONStringArray(std::string_view text);

// A path to an external server ends in this and the server's id.
inline constexpr std::string_view kExternal = "external#";

// Which of the tools of workflows, and which external servers, a card has chosen.
struct MCPSelection {
    std::vector<std::int64_t> tools;
    std::vector<std::string> servers;
};
MCPSelection ParseMCPSelection(std::string_view text);
// Throws Error when a part of it would choose nothing.
void CheckMCPSelection(const json::Value& selection);
// The text with these external servers added.
std::string WithExternalServers(std::string_view text, const std::vector<std::string>& ids);

}  // namespace agents
