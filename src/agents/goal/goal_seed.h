#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "agents/skills/skill_files.h"

namespace agents {

// A card as the program brings it along.
struct GoalCard {
    std::string name;
    std::string descriptionKey;  // of the text in the person's language
    std::string avatar;
    std::int64_t sortOrder = 0;
    std::string systemPrompt;
    std::vector<std::string> builtinTools;
    std::vector<std::string> skills;
    bool enableThinking = false;
    std::vector<std::string> legacyDescriptions;  // those of earlier versions
    std::vector<GoalCard> embeddedSubAgents;
};
BOOST_DESCRIBE_STRUCT(GoalCard, (),
                      (name, descriptionKey, avatar, sortOrder, systemPrompt, builtinTools, skills, enableThinking,
                       legacyDescriptions, embeddedSubAgents))

// The agent that leads the work towards a goal, with its parts: one plans, the other carries out steps.
const GoalCard& LoadGoalSeed();

// The files of the skill that one of these cards names; none for another name. SKILL.md is the last one.
std::vector<SkillFile> ManagedSkillFiles(const std::string& skill);

}  // namespace agents
