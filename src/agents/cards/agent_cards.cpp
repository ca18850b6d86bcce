#include "agents/cards/agent_cards.h"

#include <algorithm>

#include "agents/cards/selections.h"
#include "base/values.h"
#include "config/catalogues.h"

namespace agents {
namespace {

constexpr std::string_view kDefaultTools =
    R"(["read","write","edit","bash","web_search","search_knowledge","use_mcp_tool","ask_followup_question"])";
constexpr std::string_view kDefaultSkills = R"(["platform"])";

// Cards of former versions lack what every default card has. Returns whether there was anything to mend.
bool Mend(AgentCard& card) {
    std::string tools(base::Trim(card.builtinTools));
    if (tools.empty() || tools == "null") tools = kDefaultTools;
    std::vector<std::string> skills = ParseJSONStringArray(card.skills);
    // "platform" holds the tools of the other two.
    if (skills == std::vector<std::string>{"platform", "workflow", "form"}) skills = {"platform"};
    else if (std::ranges::find(skills, "platform") == skills.end()) skills.push_back("platform");
    const std::string skills_text = json::Text(json::ToValue(skills));
    const bool has_changed = tools != card.builtinTools || skills_text != card.skills;
    card.builtinTools = tools;
    card.skills = skills_text;
    return has_changed;
}

}  // namespace

std::optional<AgentCard> AgentCards::GetAgentByUid(const std::string& uid) {
    return databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<AgentCard>("where uid=?", uid); });
}

std::optional<AgentCard> AgentCards::FindOwn(const std::string& uid, const std::string& user,
                                             const std::string& project) {
    auto card = GetAgentByUid(uid);
    return card && card->userId == user && card->projectId == project ? card : std::nullopt;
}

std::vector<AgentCard> AgentCards::GetAgentList(const std::string& user, const std::string& project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<AgentCard>("where user_id=? and project_id=? order by sort_order, create_at, id", user,
                                            project);
    });
}

std::vector<AgentCard> AgentCards::GetAgentComponents(const std::string& uid) {
    if (uid.empty()) return {};
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<AgentCard>("where parent_agent_uid=? order by sort_order, create_at, id", uid);
    });
}

AgentCard AgentCards::EnsureDefaultAgent(const std::string& user, const std::string& project, const std::string& lang) {
    const auto find = [&](storage::Connection& connection) {
        return connection.Find<AgentCard>("where user_id=? and project_id=? and is_default=1 order by id", user,
                                          project);
    };
    if (auto card = databases_.Main().Read(find)) {
        AgentCard mended = *card;
        if (!Mend(mended)) return mended;
    }
    const std::string uid = uids_.GenerateUid();
    return databases_.Main().Write([&](storage::Connection& connection) {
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

std::vector<std::string> AgentCards::CallableSubAgentUids(const AgentCard& card) {
    std::vector<std::string> uids;
    const auto add = [&](std::string_view uid) {
        uid = base::Trim(uid);
        if (!uid.empty() && uid != card.uid && std::ranges::find(uids, uid) == uids.end()) uids.emplace_back(uid);
    };
    for (const AgentCard& part : GetAgentComponents(card.uid)) add(part.uid);
    for (const std::string& uid : ParseJSONStringArray(card.subAgents)) add(uid);
    return uids;
}

}  // namespace agents
