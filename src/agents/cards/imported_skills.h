#pragma once

#include <string>
#include <vector>

#include "agents/cards/import_warning.h"
#include "agents/skills/skill_files.h"

namespace agents {

struct AgentCard;
class AgentCards;
class WorkPlaces;

// A skill that an agent brings along when its card is imported.
struct AgentSkillPackage {
    std::string dir;
    std::vector<SkillFile> files;
};
BOOST_DESCRIBE_STRUCT(AgentSkillPackage, (), (dir, files))

// Writes the files into the new card's own folder, and keeps on its list the skills that are there. Returns what could
// not be carried over.
ImportWarnings RestoreImportedSkills(const WorkPlaces& places, AgentCards& cards, const AgentCard& card,
                                     const std::vector<AgentSkillPackage>& packages);

}  // namespace agents
