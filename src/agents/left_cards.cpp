/*
 * Gives the cards of people who have left a project to the project's user. PassOnCards collects
 * them by project and person, NeededOf finds which cards of such a group are still of use, and
 * PassOn changes the owner of those. The others stay with their former owner, so a later run can
 * still pass them on once something needs them.
 */
#include "agents/left_cards.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>

#include "accounts/projects/project.h"
#include "agents/cards/agent_card.h"
#include "agents/cards/selections.h"
#include "agents/goal/goal_seed.h"
#include "base/text/values.h"

namespace agents {
namespace {

using Cards = std::vector<AgentCard>;

std::string NameOf(const AgentCard& card) { return base::Lower(base::Trim(card.name)); }

// The server makes such a card for each person.
bool IsEverybodys(const AgentCard& card) { return card.isDefault || NameOf(card) == base::Lower(LoadGoalSeed().name); }

// A part is needed with the card to which it belongs.
std::set<std::string> NeededOf(storage::Connection& connection, const Cards& cards) {
    std::set<std::string> needed;
    std::vector<std::string> open;
    for (const AgentCard& card : cards) {
        // A part that a workflow names brings in its top card, and through that the other parts.
        const std::string& top = card.parentAgentUid.empty() ? card.uid : card.parentAgentUid;
        if ((card.parentAgentUid.empty() && !IsEverybodys(card)) ||
            connection.Value<std::int64_t>("select 1 from workflow where project=? and instr(apps, ?)>0 limit 1",
                                           card.projectId, card.uid))
            open.push_back(top);
    }
    while (!open.empty()) {
        const std::string uid = std::move(open.back());
        open.pop_back();
        // Cards may name each other in a circle; one that is already in the set isn't followed
        // again.
        if (!needed.insert(uid).second) continue;
        for (const AgentCard& card : cards) {
            if (card.parentAgentUid == uid) open.push_back(card.uid);
            // This may add cards of other people. They do no harm, since PassOn looks up only the
            // cards of its own group.
            if (card.uid == uid) std::ranges::copy(ParseJSONStringArray(card.subAgents), std::back_inserter(open));
        }
    }
    return needed;
}

// All cards that one person has left in one project.
void PassOn(storage::Connection& connection, const Cards& cards, const std::string& heir) {
    std::set<std::string> names;
    // Read anew for each group, so it includes cards that an earlier group has just passed to the
    // same heir.
    for (const AgentCard& own :
         connection.Select<AgentCard>("where project_id=? and user_id=?", cards.front().projectId, heir))
        names.insert(NameOf(own));
    const std::set<std::string> needed = NeededOf(connection, cards);
    for (const AgentCard& card : cards) {
        if (!needed.contains(card.uid)) continue;
        // People and the server tell a person's cards apart by their names.
        const std::string name =
            names.contains(NameOf(card)) ? fmt::format("{} ({})", base::Trim(card.name), card.userId) : card.name;
        // The heir may have a default card already, so a passed one loses that mark. A negative
        // sort order becomes 0.
        connection.Update<AgentCard>("user_id=?, name=?, is_default=?, sort_order=? where id=?", heir, name, false,
                                     std::max<std::int64_t>(card.sortOrder, 0), card.id);
    }
}

}  // namespace

void PassOnCards(storage::Connection& connection) {
    std::map<std::pair<std::string, std::string>, Cards> left;
    for (AgentCard& card : connection.Select<AgentCard>(
             "where " + accounts::HasLeft("agent.project_id", "agent.user_id") + " order by id")) {
        // The key is copied from the card before the card is moved away in the next line.
        Cards& cards = left[{card.projectId, card.userId}];
        cards.push_back(std::move(card));
    }
    // Where the project is no longer found, its cards stay as they are.
    for (const auto& [place, cards] : left)
        if (const auto project = connection.Find<accounts::Project>("where uuid=?", place.first))
            PassOn(connection, cards, project->user);
}

}  // namespace agents
