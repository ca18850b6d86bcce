/*
 * Unpacks the skills that came with an imported card, then brings the card's list in line with
 * what is there. The packages are written first, so that the second pass can find them when it
 * asks WorkPlaces for each name. An Error from writing a skill or updating the card becomes a
 * warning, and the cards and skills already stored stay.
 */
#include "agents/cards/imported_skills.h"

#include <fmt/format.h>

#include <algorithm>

#include "agents/cards/agent_cards.h"
#include "agents/cards/selections.h"
#include "agents/places/work_places.h"
#include "agents/skills/skill_names.h"
#include "base/error.h"
#include "base/text/values.h"

namespace agents {
namespace {

base::Reason About(const std::string& skill) { return base::OnPages("agent_cards.import_skill").With("name", skill); }

}  // namespace

ImportWarnings RestoreImportedSkills(const WorkPlaces& places, AgentCards& cards, const AgentCard& card,
                                     const std::vector<AgentSkillPackage>& packages) {
    ImportWarnings warnings;
    const std::vector<std::string> listed = ParseJSONStringArray(card.skills);
    std::vector<std::string> names = listed;
    // The last of these folders is the card's own.
    const base::Folder folder = places.SkillFolders(card.projectId, card.uid).back().folder;
    for (const AgentSkillPackage& package : packages) {
        const std::string name(base::Trim(package.dir));
        if (!IsSkillDirName(name)) {
            warnings.push_back(
                {fmt::format("skill \"{}\" was not restored: invalid skill name", package.dir), About(package.dir)});
            continue;
        }
        try {
            for (const std::string& path : WriteSkillFiles(folder.Inner(name), package.files))
                warnings.push_back({fmt::format("skill \"{}\": file \"{}\" was skipped", name, path), About(name)});
            // Reached only if the writing didn't throw, so a failed package adds no name.
            names.push_back(name);
        } catch (const base::Error& error) {
            warnings.push_back({fmt::format("skill \"{}\" was not restored: {}", name, error.what()), About(name)});
        }
    }

    std::vector<std::string> kept;
    for (const std::string& sent : names) {
        const std::string name(base::Trim(sent));
        // Only names already kept count as repeats. A bad or missing name that is listed twice is
        // warned of twice.
        if (std::ranges::find(kept, name) != kept.end()) continue;
        if (!IsSkillDirName(name))
            warnings.push_back({fmt::format("skill \"{}\" was ignored: invalid skill name", sent), About(sent)});
        else if (!places.HasSkill(name, card.projectId, card.uid))
            warnings.push_back({fmt::format("skill \"{}\" was not found in this project and was ignored", name),
                                base::OnPages("agent_cards.import_missing").With("name", name)});
        else kept.push_back(name);
    }
    // Compared with the list as it was sent, so trimming a name or dropping a repeat is also a
    // reason to store it.
    if (kept != listed) try {
            cards.UpdateAgentSkills(card.uid, kept);
        } catch (const base::Error& error) {
            warnings.push_back({fmt::format("skills config was not normalized: {}", error.what()), {}});
        }
    return warnings;
}

}  // namespace agents
