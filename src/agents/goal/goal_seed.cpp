/*
 * Gives out the cards and skill files that are embedded in the program: the seed as a parsed
 * GoalCard, the files as copies with paths relative to their skill.
 */
#include "agents/goal/goal_seed.h"

#include <algorithm>

#include "agents/skills/skills.h"
#include "base/embedded.h"

std::span<const base::EmbeddedFile> GoalSeedFile();
std::span<const base::EmbeddedFile> GoalSkillFiles();

namespace agents {

const GoalCard& LoadGoalSeed() {
    // Parsed at the first call, once even if several threads ask.
    static const GoalCard seed = [] {
        GoalCard card;
        json::Read(json::Parse(GoalSeedFile()[0].bytes), card);
        return card;
    }();
    return seed;
}

std::vector<SkillFile> ManagedSkillFiles(const std::string& skill) {
    // Each skill works by itself, so all get their own copies of these.
    constexpr std::string_view kShared = "shared/";
    // The slash keeps "goal" from matching "goal-decide/".
    const std::string own = skill + "/";
    std::vector<SkillFile> files;
    for (const base::EmbeddedFile& file : GoalSkillFiles())
        for (const std::string_view folder : {kShared, std::string_view(own)})
            if (file.path.starts_with(folder))
                files.push_back(
                    {.path = std::string(file.path.substr(folder.size())), .text = std::string(file.bytes)});
    const auto first = std::ranges::find(files, kSkillFile, &SkillFile::path);
    if (first == files.end()) return {};
    // Moves SKILL.md to the end and keeps the others in order. Written last, it shows that a copy
    // is complete.
    std::rotate(first, first + 1, files.end());
    return files;
}

}  // namespace agents
