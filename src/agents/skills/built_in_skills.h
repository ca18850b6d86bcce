#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "workflows/document/node_types.h"

namespace agents {

// The files of the skills that come with the program, by their paths below "skills/". With them an agent can build what
// this server runs. References are made from the descriptions that the server itself works by.
std::map<std::string, std::string> BuiltInSkillFiles(const workflows::NodeTypes& types);

// Lays them into the folder "skills" of the server. One that differs is replaced whole, and other skills stay. A
// failure is logged.
void LayBuiltInSkills(const std::filesystem::path& server_folder, const workflows::NodeTypes& types);

}  // namespace agents
