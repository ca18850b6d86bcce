#pragma once

#include <optional>
#include <string>
#include <vector>

#include "agents/sessions/agent_session.h"
#include "base/uid.h"
#include "storage/database.h"

namespace agents {

// The folders in which people keep their sessions.
class SessionFolders {
public:
    SessionFolders(storage::Databases& databases, base::UidGenerator& uids) : databases_(databases), uids_(uids) {}

    // It comes last in the person's list.
    AgentSessionFolder CreateAgentSessionFolderWithSource(AgentSessionFolder folder);
    std::vector<AgentSessionFolder> GetAgentSessionFolders(const std::string& user, const std::string& project);
    std::optional<AgentSessionFolder> GetAgentSessionFolderByUid(const std::string& uid, const std::string& user);
    void UpdateAgentSessionFolderName(const std::string& uid, const std::string& name);
    // Only while it still has the former name: a person may have changed it meanwhile.
    void ReplaceName(const std::string& uid, const std::string& former, const std::string& name);
    // Its sessions stay.
    void DeleteAgentSessionFolder(const std::string& uid);
    // The sessions in it that lists show.
    std::vector<std::string> SessionsIn(const std::string& uid);

private:
    storage::Databases& databases_;
    base::UidGenerator& uids_;
};

}  // namespace agents
