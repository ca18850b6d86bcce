/*
 * Translates between a role and the command line that starts it; both directions go through
 * ArgumentOf, so they can't disagree.
 */
#include "scripts/processes/program_copy.h"

#include <string_view>

namespace scripts {
namespace {

std::string_view ArgumentOf(Role role) {
    switch (role) {
        case Role::Lua: return "--interpreter=lua";
        case Role::JavaScript: return "--interpreter=javascript";
        case Role::Reaper: return "--reaper";
    }
    return {};
}

}  // namespace

// The link /proc/self/exe leads to the running program itself, whatever its path.
std::vector<std::string> CopyOfProgram(Role role) { return {"/proc/self/exe", std::string(ArgumentOf(role))}; }

std::optional<Role> RoleOf(std::span<const char* const> arguments) {
    for (const Role role : {Role::Lua, Role::JavaScript, Role::Reaper})
        if (!arguments.empty() && arguments.front() == ArgumentOf(role)) return role;
    return std::nullopt;
}

}  // namespace scripts
