/*
 * Keeps composition one level deep: a card with a parent has no parts and names no helpers, and a
 * helper is a top-level card of the same person and project. Both checks read through the caller's
 * connection and throw at the first broken rule. CheckParent only passes or throws, while
 * CheckedSubAgents also returns the cleaned list as JSON text.
 */
#include "agents/cards/composition.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "agents/cards/selections.h"
#include "base/error.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::string_view kWithSubAgents = "an embedded sub-agent cannot have its own sub-agents";

// Another card of the same person and project.
std::optional<AgentCard> FindSibling(storage::Connection& connection, const AgentCard& card, const std::string& uid) {
    // Somebody else's card looks just like one that does not exist.
    return connection.Find<AgentCard>("where uid=? and user_id=? and project_id=?", uid, card.userId, card.projectId);
}

// Cards of anybody in the project that can ask this one.
std::vector<std::string> Referrers(storage::Connection& connection, const AgentCard& card) {
    // The lists are JSON texts, so each is parsed here. Parts are left out because they cannot
    // name helpers.
    std::vector<std::string> names;
    for (const AgentCard& other :
         connection.Select<AgentCard>("where project_id=? and parent_agent_uid='' order by id", card.projectId))
        if (const auto uids = ParseJSONStringArray(other.subAgents); std::ranges::find(uids, card.uid) != uids.end())
            names.push_back(other.name);
    return names;
}

}  // namespace

// `current` is the card as stored, or null for a new one. Without a parent there is nothing to
// test, even if the card was a part until now.
void CheckParent(storage::Connection& connection, const AgentCard& card, const AgentCard* current) {
    const std::string& parent = card.parentAgentUid;
    if (parent.empty()) return;
    if (parent == card.uid) base::ThrowInvalid("an agent cannot be its own parent");
    const bool is_part = current && !current->parentAgentUid.empty();
    if (is_part && current->parentAgentUid != parent)
        base::ThrowInvalid("an embedded sub-agent cannot be moved to another agent");
    const auto owner = FindSibling(connection, card, parent);
    if (!owner) base::ThrowInvalid("invalid parent agent");
    if (!owner->parentAgentUid.empty())
        base::ThrowInvalid(fmt::format("parent agent \"{}\" is itself embedded in another agent", owner->name));
    if (!ParseJSONStringArray(card.subAgents).empty()) base::ThrowInvalid(std::string(kWithSubAgents));
    // What follows concerns parts and references that only a stored card can have.
    if (!current) return;
    if (const auto parts = connection.Count<AgentCard>("where parent_agent_uid=?", card.uid); parts > 0)
        base::ThrowInvalid(fmt::format("agent owns {} sub-agent(s) and cannot become an embedded one", parts));
    // The last two rules matter only when a top-level card turns into a part.
    if (is_part) return;
    if (current->isDefault) base::ThrowInvalid("the default agent cannot become an embedded sub-agent");
    // CheckedSubAgents would refuse those cards' lists once this one is embedded.
    if (const auto names = Referrers(connection, card); !names.empty())
        base::ThrowInvalid(
            fmt::format("agent \"{}\" is referenced by {}; detach it first", current->name, fmt::join(names, ", ")));
}

std::string CheckedSubAgents(storage::Connection& connection, const AgentCard& card) {
    std::vector<std::string> uids;
    for (const std::string& one : ParseJSONStringArray(card.subAgents)) {
        std::string uid(base::Trim(one));
        // Blank and repeated entries are dropped without an error: " a", "a" and "" leave just
        // "a".
        if (uid.empty() || std::ranges::find(uids, uid) != uids.end()) continue;
        if (uid == card.uid) base::ThrowInvalid("an agent cannot include itself as a sub-agent");
        const auto other = FindSibling(connection, card, uid);
        if (!other) base::ThrowInvalid("invalid sub-agents");
        if (!other->parentAgentUid.empty())
            base::ThrowInvalid(
                fmt::format("sub-agent \"{}\" is embedded in another agent and cannot be referenced", other->name));
        uids.push_back(std::move(uid));
    }
    return json::Text(json::ToValue(uids));
}

}  // namespace agents
