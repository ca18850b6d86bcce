#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "agents/loop/tool.h"

namespace agents {

// All tools of the server. Filled at start; later it only answers, on any thread.
class Tools {
public:
    // Throws std::logic_error for a tool without name or handler, and for a name that is taken.
    void Register(Tool tool);

    const Tool* Get(std::string_view name) const;  // nullptr when there is none
    std::vector<std::string_view> Names() const;
    // Those that exist, in this order and each once.
    std::vector<const Tool*> Resolve(const std::vector<std::string>& names) const;

private:
    std::map<std::string, Tool, std::less<>> tools_;
};

}  // namespace agents
