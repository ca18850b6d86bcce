/*
 * Sees to it that a person has the goal leader and its parts in a project, as the seed describes
 * them. EnsureGoalAgents reads the cards, lets Arrange work out in memory how they should be, and
 * opens a write only if Changed finds a difference. After that it puts the files of each member's
 * skill into that card's own folder. An Error is logged and not passed on, so the caller can't
 * tell whether everything was done.
 */
#include "agents/goal/goal_agents.h"

#include <algorithm>
#include <functional>
#include <tuple>

#include "agents/cards/agent_cards.h"
#include "agents/cards/selections.h"
#include "agents/goal/goal_seed.h"
#include "agents/places/work_places.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "config/catalogues.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

bool Contains(const std::vector<std::string>& list, const std::string& text) {
    return std::ranges::find(list, text) != list.end();
}

// All cards of a person. Those without an id aren't stored yet.
struct Cards {
    // The stored ones come first, in the order they were read, and new ones follow. Changed
    // compares by place and depends on that.
    std::vector<AgentCard> all;
    std::vector<std::size_t> team;  // the place of the leader and of each of its parts, in the order of the seed
};

// The columns that Arrange may change in a stored card. Store updates the same ones, so a further
// column has to be added in both places, or its change is missed or not written.
auto ArrangedColumns(const AgentCard& card) {
    return std::tie(card.name, card.description, card.avatar, card.subAgents, card.parentAgentUid);
}

// Holds references to the user and project, so it must not outlive the call that made it.
struct Person {
    const std::string& user;
    const std::string& project;
    std::function<std::string()> newUid;
    std::function<std::string(const std::string& key)> text;  // in the person's language
};

AgentCard MakeCard(const Person& person, const GoalCard& seed) {
    return {.uid = person.newUid(),
            .userId = person.user,
            .projectId = person.project,
            .name = seed.name,
            .description = person.text(seed.descriptionKey),
            .systemPrompt = seed.systemPrompt,
            .avatar = seed.avatar,
            .mcpTools = "[]",
            .knowledges = "[]",
            .builtinTools = json::Text(json::ToValue(seed.builtinTools)),
            .skills = json::Text(json::ToValue(seed.skills)),
            .subAgents = "[]",
            .enableThinking = seed.enableThinking,
            .sortOrder = seed.sortOrder};
}

// Returns the place of the last card that fits, and makes one if none does.
std::size_t FindOrAdd(std::vector<AgentCard>& cards, const Person& person, const GoalCard& seed,
                      const std::function<bool(const AgentCard&)>& fits) {
    // A description that the person has written stays.
    for (AgentCard& card : cards)
        if (card.name == seed.name && Contains(seed.legacyDescriptions, card.description))
            card.description = person.text(seed.descriptionKey);
    // Searched from the end, so the last of several cards that fit is taken.
    const auto found = std::find_if(cards.rbegin(), cards.rend(), fits);
    // From a reverse iterator back to a place: with five cards and a match at place 3, rend() -
    // found is 4, and one less is 3.
    if (found != cards.rend()) return static_cast<std::size_t>(cards.rend() - found) - 1;
    cards.push_back(MakeCard(person, seed));
    return cards.size() - 1;
}

// Changes what isn't as it should be.
Cards Arrange(std::vector<AgentCard> stored, const Person& person) {
    Cards cards{.all = std::move(stored), .team = {}};
    const GoalCard& seed = LoadGoalSeed();
    // Case and blanks around the name don't matter here. The exact name is set below.
    cards.team.push_back(FindOrAdd(cards.all, person, seed, [&](const AgentCard& card) {
        return base::Lower(base::Trim(card.name)) == base::Lower(seed.name);
    }));
    AgentCard& leader = cards.all[cards.team.front()];
    leader.name = seed.name;
    // A leader that was a part of another card becomes a card of its own.
    leader.parentAgentUid.clear();
    if (base::Trim(leader.avatar).empty()) leader.avatar = seed.avatar;
    // A copy, because adding parts may move the cards in memory, after which `leader` is no longer
    // valid.
    const std::string leader_uid = leader.uid;

    std::vector<std::string> parts;
    for (const GoalCard& role : seed.embeddedSubAgents) {
        cards.team.push_back(FindOrAdd(cards.all, person, role, [&](const AgentCard& card) {
            // A card with parts of its own can't be a part.
            const auto owned = std::ranges::find(cards.all, card.uid, &AgentCard::parentAgentUid);
            return base::Trim(card.name) == role.name && !card.isDefault && owned == cards.all.end();
        }));
        AgentCard& part = cards.all[cards.team.back()];
        // This also takes over a fitting card that has been a part of somebody else.
        part.parentAgentUid = leader_uid;
        // A blank or broken text counts as empty and stays, so that it alone doesn't cause a
        // write.
        if (!ParseJSONStringArray(part.subAgents).empty()) part.subAgents = "[]";
        parts.push_back(part.uid);
    }
    // Nor can any card name a part.
    for (AgentCard& card : cards.all) {
        std::vector<std::string> named = ParseJSONStringArray(card.subAgents);
        // The text is made anew only if a name was removed. Otherwise a mere difference in spacing
        // would count as a change.
        if (std::erase_if(named, [&](const std::string& uid) { return Contains(parts, uid); }) > 0)
            card.subAgents = json::Text(json::ToValue(named));
    }
    return cards;
}

// Those that aren't stored as they are now.
std::vector<AgentCard> Changed(const std::vector<AgentCard>& stored, const std::vector<AgentCard>& arranged) {
    std::vector<AgentCard> changed;
    // Places beyond the stored cards are new ones, and the size is checked first so that
    // stored[at] exists.
    for (std::size_t at = 0; at < arranged.size(); ++at)
        if (at >= stored.size() || ArrangedColumns(stored[at]) != ArrangedColumns(arranged[at]))
            changed.push_back(arranged[at]);
    return changed;
}

void Store(storage::Connection& connection, AgentCard card) {
    // A stored card gets only the arranged columns, so its prompt, tools and skills stay as they
    // are in the database.
    if (card.id == 0) connection.Insert(card);
    else
        connection.Update<AgentCard>("name=?, description=?, avatar=?, sub_agents=?, parent_agent_uid=? where id=?",
                                     card.name, card.description, card.avatar, card.subAgents, card.parentAgentUid,
                                     card.id);
}

// One that is there stays as the person or the agent has made it.
void WriteManagedSkill(const base::Folder& skills, const std::string& name) {
    // The skill file alone decides. If it is there, none of the other files is written either.
    if (skills.Open(fs::path(name) / kSkillFile)) return;
    for (const SkillFile& file : ManagedSkillFiles(name)) skills.Write(fs::path(name) / file.path, file.text, 0644);
}

// Earlier versions kept the leader's skill among those of everybody.
void RemoveSharedSkill(const fs::path& server_folder) {
    std::error_code missing;
    // The script tells this skill from another one called "goal", which stays. With an error code,
    // exists doesn't throw, and a failed look counts as not there.
    if (fs::exists(server_folder / "skills/goal/scripts/begin.py", missing))
        base::Folder(server_folder / "skills").RemoveAll("goal");
}

}  // namespace

void GoalAgents::EnsureGoalAgents(const std::string& user, const std::string& project, const std::string& lang) try {
    if (user.empty() || project.empty()) return;
    const Person person{.user = user,
                        .project = project,
                        .newUid = [this] { return uids_.GenerateUid(); },
                        .text = [&](const std::string& key) { return std::string(catalogues_.Text(lang, key)); }};
    const std::vector<AgentCard> stored = cards_.GetAgentList(user, project);
    Cards cards = Arrange(stored, person);
    // The first arrangement only shows whether a write is needed. Inside it everything is read and
    // arranged again, since the cards may have changed meanwhile. New cards get other uids there,
    // so `cards` must be replaced by that result before the folders are looked up.
    if (!Changed(stored, cards.all).empty())
        cards = databases_.Main().Write([&](storage::Connection& connection) {
            // Inside a write it reads what that one sees.
            const std::vector<AgentCard> current = cards_.GetAgentList(user, project);
            Cards arranged = Arrange(current, person);
            for (const AgentCard& card : Changed(current, arranged.all)) Store(connection, card);
            return arranged;
        });

    for (std::size_t member = 0; member < cards.team.size(); ++member) {
        const AgentCard& card = cards.all[cards.team[member]];
        // Place 0 is the leader and the parts follow in the seed's order, so member 2 belongs to
        // embeddedSubAgents[1].
        const GoalCard& seed = member == 0 ? LoadGoalSeed() : LoadGoalSeed().embeddedSubAgents[member - 1];
        // Needs at least one skill in every card of the seed, and only the first is written.
        const std::string& skill = seed.skills.front();
        // If the person has taken the skill off the card, its files aren't brought back.
        if (!Contains(ParseJSONStringArray(card.skills), skill)) continue;
        // Caught for each member, so that one folder that can't be written doesn't keep the others
        // from their skills.
        try {
            WriteManagedSkill(places_.SkillFolders(project, card.uid).back().folder, skill);
        } catch (const base::Error& error) {
            base::log::Warning("[goal] materialize {} skill for {} failed: {} {}", skill, card.uid, error.what(),
                               error.Cause());
        }
    }
    // Comes last, after the loop has tried to give the leader a copy of its own.
    RemoveSharedSkill(places_.ServerFolder());
} catch (const base::Error& error) {
    base::log::Warning("[agent] ensure goal role agents failed for {}/{}: {} {}", user, project, error.what(),
                       error.Cause());
}

}  // namespace agents
