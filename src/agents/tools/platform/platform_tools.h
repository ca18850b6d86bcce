#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "agents/loop/tools.h"
#include "agents/tools/platform/platform_call.h"

// The tools by which an agent manages this very server. Each makes the requests that the editor would make, for the
// person for whom the agent works.
namespace agents {

void AddPlatformTools(Tools& tools, const PlatformServices& services);

// The names of the tools that a card gets by this key of its skills; none for keys of other skills.
std::vector<std::string> PlatformToolsOf(std::string_view skill);

}  // namespace agents
