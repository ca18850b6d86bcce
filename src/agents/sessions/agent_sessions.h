#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/page.h"
#include "agents/sessions/agent_session.h"
#include "base/uid.h"
#include "storage/database.h"

namespace agents {

// People's conversations with agents. A deleted one keeps its row and is found nowhere.
class AgentSessions {
public:
    AgentSessions(storage::Databases& databases, base::UidGenerator& uids) : databases_(databases), uids_(uids) {}

    AgentSession CreateAgentSessionWithSource(AgentSession session);
    std::optional<AgentSession> GetAgentSession(const std::string& uid);
    // Only a session of this person in this project.
    std::optional<AgentSession> GetAgentSessionByUid(const std::string& uid, const std::string& user,
                                                     const std::string& project);

    // Which sessions a list shows.
    struct Wanted {
        std::string scope;  // "chat", "scheduled"; anything else: all
        bool archived = false;
        std::string folder;  // only of this one; "": of all
        std::int64_t page = 1;
        std::int64_t pageSize = 20;  // 0: all
        bool eachFolder = false;     // the page is taken of each folder, and of what lies in none
    };
    // The one used last comes first.
    accounts::Page<AgentSession> GetAgentSessions(const std::string& user, const std::string& project,
                                                  const Wanted& wanted);

    void UpdateAgentSessionTime(const std::string& uid);
    void UpdateAgentSessionTitle(const std::string& uid, const std::string& title);
    // Only while it is unnamed: a person may have been faster.
    void NameUnnamed(const std::string& uid, const std::string& title);
    void SetAgentSessionArchived(const std::string& uid, bool archived);
    void UpdateAgentSessionAgent(const std::string& uid, const std::string& agent);
    // "" takes it out of its folder.
    void UpdateAgentSessionFolder(const std::string& uid, const std::string& folder);
    // With its messages and the traces of its runs.
    void DeleteAgentSession(const std::string& uid);
    // Former versions have left them.
    void ForgetDeletedTitles();

private:
    storage::Databases& databases_;
    base::UidGenerator& uids_;
};

}  // namespace agents
