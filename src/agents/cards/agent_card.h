#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace agents {

// What one person has made of an agent, in one project. A card with a parent exists only as a part of that one.
struct AgentCard {
    std::int64_t id = 0;
    std::string uid;
    std::string userId;
    std::string projectId;
    std::string name;
    std::string description;
    std::string systemPrompt;
    std::string workDir;
    std::string avatar;
    // JSON lists. A blank text stands for "never chosen".
    std::string mcpTools;  // of lists: ids of workflows' tools, and "external#" with the id of an external server
    std::string knowledges;
    std::string builtinTools;
    std::string skills;
    std::string subAgents;  // uids
    bool enableThinking = true;
    bool compactionEnabled = true;
    // 0: the usual ones
    std::int64_t compactionMaxTokens = 0;
    std::int64_t compactionReserveTokens = 0;
    std::int64_t compactionKeepRecentTokens = 0;
    bool isDefault = false;
    std::string parentAgentUid;
    std::int64_t sortOrder = 0;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
    // What a save leaves as it is.
    static constexpr std::string_view kStaying[] = {"uid", "userId", "projectId", "isDefault", "sortOrder"};
};
BOOST_DESCRIBE_STRUCT(AgentCard, (),
                      (id, uid, userId, projectId, name, description, systemPrompt, workDir, avatar, mcpTools,
                       knowledges, builtinTools, skills, subAgents, enableThinking, compactionEnabled,
                       compactionMaxTokens, compactionReserveTokens, compactionKeepRecentTokens, isDefault,
                       parentAgentUid, sortOrder, createAt, updateAt))

}  // namespace agents
