/*
 * Stores the cards of agents and keeps the references between them whole. Lists are JSON texts in
 * a column, so searches narrow the rows with a like pattern and then parse what they found.
 * Changes read, check and write inside one call of Write, whose closure may run again; it
 * therefore works on copies and leaves captured input as it was. Cards refer to each other in two
 * ways, by the parent of a part and by lists of sub-agents, and both deletion and the cleaning at
 * the start see to these two.
 */
#include "agents/cards/agent_cards.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <set>

#include "agents/cards/composition.h"
#include "agents/cards/selections.h"
#include "agents/tasks/scheduled_tasks.h"
#include "base/text/values.h"
#include "config/catalogues.h"

namespace agents {
namespace {

// Stored as it stands and also used to mend older cards.
constexpr std::string_view kDefaultTools =
    R"(["read","write","edit","bash","web_search","search_knowledge","use_mcp_tool","ask_followup_question"])";
// Has to contain "platform", which Mend would otherwise add at the next look at a new card.
// "workflow" is only a first choice: once removed, it is not put back.
constexpr std::string_view kDefaultSkills = R"(["platform","workflow"])";

// Cards of former versions lack what every default card has. Returns whether there was anything to mend.
bool Mend(AgentCard& card) {
    std::string tools(base::Trim(card.builtinTools));
    // Only a choice never made is filled in. An empty JSON list is a choice of no tools and stays.
    if (tools.empty() || tools == "null") tools = kDefaultTools;
    std::vector<std::string> skills = ParseJSONStringArray(card.skills);
    if (std::ranges::find(skills, "platform") == skills.end()) skills.push_back("platform");
    // Written anew from the parsed list, so a text that differs only in its spacing counts as a
    // change too, once.
    const std::string skills_text = json::Text(json::ToValue(skills));
    const bool has_changed = tools != card.builtinTools || skills_text != card.skills;
    card.builtinTools = tools;
    card.skills = skills_text;
    return has_changed;
}

// From all lists of sub-agents in the project. Writes only those that change.
void DropReferences(storage::Connection& connection, const std::string& project,
                    const std::function<bool(const std::string& uid)>& is_gone) {
    // The condition merely spares the parsing of lists that have nothing to lose.
    for (const AgentCard& card :
         connection.Select<AgentCard>("where project_id=? and sub_agents not in ('', '[]', 'null')", project)) {
        std::vector<std::string> uids = ParseJSONStringArray(card.subAgents);
        // The remaining uids keep their order: a, b, c without b becomes a, c.
        if (std::erase_if(uids, is_gone) > 0)
            connection.Update<AgentCard>("sub_agents=? where id=?", json::Text(json::ToValue(uids)), card.id);
    }
}

}  // namespace

std::optional<AgentCard> AgentCards::GetAgentByUid(const std::string& uid) {
    return databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<AgentCard>("where uid=?", uid); });
}

std::optional<AgentCard> AgentCards::FindOwn(const std::string& uid, const std::string& user,
                                             const std::string& project) {
    auto card = GetAgentByUid(uid);
    // A card of another user or project looks just like one that does not exist, so callers cannot
    // tell the two apart.
    return card && card->userId == user && card->projectId == project ? card : std::nullopt;
}

std::vector<AgentCard> AgentCards::GetAgentList(const std::string& user, const std::string& project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        // The default card is made with -1 and others start from 0, so it comes first until
        // something else is sorted below it. Time and id settle ties, which keeps the order
        // steady.
        return connection.Select<AgentCard>("where user_id=? and project_id=? order by sort_order, create_at, id", user,
                                            project);
    });
}

std::vector<AgentCard> AgentCards::GetAgentsWithTool(const std::string& project, std::int64_t tool) {
    auto cards = databases_.Main().Read([&](storage::Connection& connection) {
        // The pattern sees digits, not numbers: a search for 12 also brings cards with 112 or 120.
        // It only keeps the number of rows to parse small.
        return connection.Select<AgentCard>("where project_id=? and mcp_tools like ? order by id", project,
                                            fmt::format("%{}%", tool));
    });
    // Decides by the parsed ids, which drops the chance matches of the pattern.
    std::erase_if(cards, [&](const AgentCard& card) {
        const std::vector<std::int64_t> chosen = ParseMCPSelection(card.mcpTools).tools;
        return std::ranges::find(chosen, tool) == chosen.end();
    });
    return cards;
}

std::vector<AgentCard> AgentCards::GetAgentsWithKnowledge(const std::string& project, std::int64_t knowledge) {
    auto cards = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<AgentCard>("where project_id=? and knowledges like ? order by id", project,
                                            fmt::format("%{}%", knowledge));
    });
    // The same second pass as for tools, here over a plain list of numbers.
    std::erase_if(cards, [&](const AgentCard& card) {
        const std::vector<std::int64_t> chosen = ParseInt64Array(card.knowledges);
        return std::ranges::find(chosen, knowledge) == chosen.end();
    });
    return cards;
}

std::vector<AgentCard> AgentCards::GetAgentComponents(const std::string& uid) {
    // Cards without a parent have an empty text in that column, so an empty uid would bring all
    // independent cards of all projects.
    if (uid.empty()) return {};
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<AgentCard>("where parent_agent_uid=? order by sort_order, create_at, id", uid);
    });
}

// Returns the default card of this user in this project, and makes or mends it if need be. The
// language counts only when the card is made, as the name is stored as text.
AgentCard AgentCards::EnsureDefaultAgent(const std::string& user, const std::string& project, const std::string& lang) {
    const auto find = [&](storage::Connection& connection) {
        return connection.Find<AgentCard>("where user_id=? and project_id=? and is_default=1 order by id", user,
                                          project);
    };
    // The usual case ends here with a read alone. The mended copy is otherwise thrown away,
    // because the row may change before the write begins.
    if (auto card = databases_.Main().Read(find)) {
        AgentCard mended = *card;
        if (!Mend(mended)) return mended;
    }
    // Made outside the closure, so that a repeated run inserts the same uid.
    const std::string uid = uids_.GenerateUid();
    return databases_.Main().Write([&](storage::Connection& connection) {
        // Looks again, since another request may have made the card after the first look. Without
        // this there could be two default cards.
        if (auto card = find(connection)) {
            if (Mend(*card))
                connection.Update<AgentCard>("builtin_tools=?, skills=? where id=?", card->builtinTools, card->skills,
                                             card->id);
            return *std::move(card);
        }
        AgentCard card{.uid = uid,
                       .userId = user,
                       .projectId = project,
                       .name = std::string(catalogues_.Text(lang, "default_agent_name")),
                       .mcpTools = "[]",
                       .knowledges = "[]",
                       .builtinTools = std::string(kDefaultTools),
                       .skills = std::string(kDefaultSkills),
                       .subAgents = "[]",
                       .isDefault = true,
                       .sortOrder = -1};
        connection.Insert(card);
        return card;
    });
}

AgentCard AgentCards::CreateAgent(AgentCard card) {
    // Replaces whatever uid the caller has filled in.
    card.uid = uids_.GenerateUid();
    return databases_.Main().Write([&card](storage::Connection& connection) {
        // A fresh copy for each run, so that a repeated one does not start from a list that was
        // already checked.
        AgentCard stored = card;
        CheckParent(connection, stored, nullptr);
        stored.subAgents = CheckedSubAgents(connection, stored);
        connection.Insert(stored);
        return stored;
    });
}

void AgentCards::UpdateAgent(AgentCard card) {
    databases_.Main().Write([&card](storage::Connection& connection) {
        const auto current = connection.Find<AgentCard>("where uid=?", card.uid);
        // A card deleted in the meantime is not brought back; the update then does nothing and
        // reports nothing.
        if (!current) return;
        CheckParent(connection, card, &*current);
        AgentCard changed = card;  // the database may be away, and this may run again
        changed.subAgents = CheckedSubAgents(connection, card);
        // The row is chosen by the stored id and not by the one in the given card. Columns listed
        // in kStaying, among them owner, project and the mark of the default card, keep their
        // values.
        connection.Save(changed, "where id=?", current->id);
    });
}

// Deletes the card with its parts at any depth and returns their uids, its own first. All steps
// share one Write, so tasks, references and cards change together.
std::vector<std::string> AgentCards::DeleteAgentByUid(const AgentCard& card, const std::string& heir) {
    return databases_.Main().Write([&](storage::Connection& connection) {
        // Result and queue in one. If a has the parts b and c, and b has d, the list grows from a
        // to a, b, c and then to a, b, c, d.
        std::vector<std::string> gone{card.uid};
        // Goes by index and asks for the size each time because the loop body appends. The check
        // for known uids ends the walk even if parents form a circle.
        for (std::size_t at = 0; at < gone.size(); ++at)
            for (const std::string& part :
                 connection.List<std::string>("select uid from agent where parent_agent_uid=?", gone[at]))
                if (std::ranges::find(gone, part) == gone.end()) gone.push_back(part);
        for (const std::string& uid : gone) {
            connection.Delete<AgentCard>("where uid=?", uid);
            // The tasks of each deleted card, including those of parts, pass to the heir and are
            // paused.
            ScheduledTasks::RebindAgentTasksAndPause(connection, uid, heir, "schedule_agent_deleted_paused");
        }
        // Runs after the deletions, so that no list of a deleted card is rewritten.
        DropReferences(connection, card.projectId,
                       [&](const std::string& uid) { return std::ranges::find(gone, uid) != gone.end(); });
        return gone;
    });
}

void AgentCards::AddSubAgents(const std::string& uid, const std::vector<std::string>& more) {
    databases_.Main().Write([&](storage::Connection& connection) {
        auto card = connection.Find<AgentCard>("where uid=?", uid);
        if (!card) return;
        // Starts from the stored list and not from one that the caller has seen, so the additions
        // join what is there now.
        std::vector<std::string> uids = ParseJSONStringArray(card->subAgents);
        uids.insert(uids.end(), more.begin(), more.end());
        card->subAgents = json::Text(json::ToValue(uids));
        // The joined list passes the same check as that of a new or saved card.
        connection.Update<AgentCard>("sub_agents=? where id=?", CheckedSubAgents(connection, *card), card->id);
    });
}

void AgentCards::AddExternalServers(const std::string& uid, const std::vector<std::string>& ids) {
    databases_.Main().Write([&](storage::Connection& connection) {
        const auto card = connection.Find<AgentCard>("where uid=?", uid);
        if (!card) return;
        // Ids of tools and external servers share this column, so the present text goes in along
        // with the new ids.
        connection.Update<AgentCard>("mcp_tools=? where id=?", WithExternalServers(card->mcpTools, ids), card->id);
    });
}

void AgentCards::AddKnowledge(const std::string& uid, std::int64_t id) {
    databases_.Main().Write([&](storage::Connection& connection) {
        const auto card = connection.Find<AgentCard>("where uid=?", uid);
        if (!card) return;
        std::vector<std::int64_t> chosen = ParseInt64Array(card->knowledges);
        chosen.push_back(id);
        connection.Update<AgentCard>("knowledges=? where id=?", json::Text(json::ToValue(chosen)), card->id);
    });
}

void AgentCards::UpdateAgentSkills(const std::string& uid, const std::vector<std::string>& skills) {
    // Replaces the whole list. The text does not depend on the row, so it is made once, before the
    // write. A uid that matches no card changes nothing.
    const std::string text = json::Text(json::ToValue(skills));
    databases_.Main().Write(
        [&](storage::Connection& connection) { connection.Update<AgentCard>("skills=? where uid=?", text, uid); });
}

void AgentCards::NormalizeAgentComposition() {
    databases_.Main().Write([&](storage::Connection& connection) {
        // Finds parts whose parent has no row, and cards that are their own parent. The left join
        // leaves the owner's id null in the first case.
        const auto orphans = connection.List<std::int64_t>(
            "select part.id from agent part left join agent owner on owner.uid=part.parent_agent_uid "
            "where part.parent_agent_uid<>'' and (owner.id is null or owner.id=part.id)");
        // The card itself stays and becomes an independent one.
        for (const std::int64_t id : orphans) connection.Update<AgentCard>("parent_agent_uid='' where id=?", id);
        for (const std::string& project : connection.List<std::string>("select distinct project_id from agent")) {
            const auto uids = connection.List<std::string>("select uid from agent where project_id=?", project);
            // Holds the uids of this project alone, so a reference to a card of another project is
            // dropped like one to a deleted card.
            const std::set<std::string> present(uids.begin(), uids.end());
            DropReferences(connection, project, [&](const std::string& uid) { return !present.contains(uid); });
        }
    });
}

// Parts come first, then the chosen sub-agents, each uid once. With the part b and the list b, c
// and the card's own uid, the result is b, c.
std::vector<std::string> AgentCards::CallableSubAgentUids(const AgentCard& card) {
    std::vector<std::string> uids;
    const auto add = [&](std::string_view uid) {
        // Trimmed before the comparisons, or a blank around a uid would let a duplicate or the
        // card itself through.
        uid = base::Trim(uid);
        if (!uid.empty() && uid != card.uid && std::ranges::find(uids, uid) == uids.end()) uids.emplace_back(uid);
    };
    for (const AgentCard& part : GetAgentComponents(card.uid)) add(part.uid);
    for (const std::string& uid : ParseJSONStringArray(card.subAgents)) add(uid);
    return uids;
}

}  // namespace agents
