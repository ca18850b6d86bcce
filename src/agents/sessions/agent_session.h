#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "storage/record.h"

namespace agents {

// A person's conversation with an agent.
struct AgentSession {
    static constexpr std::string_view kActive = "active";
    static constexpr std::string_view kDeleted = "archived";  // the status; people's own archive is the flag

    std::int64_t id = 0;
    std::string uid;
    std::string user;
    std::string project;
    std::string title;
    bool isUnnamed = false;  // the title is only the beginning of what was said first
    std::string status{kActive};
    std::string agentUid;
    std::string source = "chat";  // or "scheduled_task"
    std::string sourceUid;
    std::string folderUid;
    bool archived = false;
    base::Time createAt;
    base::Time updateAt;

    static constexpr std::string_view kJsonOptional[] = {"isUnnamed"};
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(AgentSession, (),
                      (id, uid, user, project, title, isUnnamed, status, agentUid, source, sourceUid, folderUid,
                       archived, createAt, updateAt))

struct AgentSessionFolder {
    std::int64_t id = 0;
    std::string uid;
    std::string user;
    std::string project;
    std::string name;
    std::string source = "manual";
    std::string sourceUid;
    std::int64_t sortOrder = 0;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(AgentSessionFolder, (),
                      (id, uid, user, project, name, source, sourceUid, sortOrder, createAt, updateAt))

}  // namespace agents
