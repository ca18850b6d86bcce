#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agents/sessions/agent_message.h"
#include "agents/sessions/agent_picture.h"
#include "base/uid.h"
#include "storage/database.h"

namespace agents {

// What was said in the sessions. All lists begin with the oldest row.
class AgentMessages {
public:
    AgentMessages(storage::Databases& databases, base::UidGenerator& uids) : databases_(databases), uids_(uids) {}

    // Stores a new row, which gets its id and uid.
    AgentMessage Add(AgentMessage row);
    // The same for several, all or none. They take the place of the row `first` and of all behind it, unless that is 0.
    // When they can't be stored, those stay. Rows that have their uids are stored once, however often that is tried.
    // `question` is what they answer: throws Error unless it is the last that was said there; 0: it doesn't matter.
    std::vector<AgentMessage> AddAll(std::vector<AgentMessage> rows, std::int64_t first = 0, std::int64_t question = 0);
    AgentMessage Replace(std::int64_t first, AgentMessage row);
    void GiveUids(std::vector<AgentMessage>& rows);
    // These do nothing for an empty uid.
    void UpdateAgentMessageMetadata(const std::string& uid, const std::string& metadata);
    void UpdateAgentToolMessage(const std::string& uid, const std::string& arguments, const std::string& result,
                                const std::string& metadata);

    // What the model still knows word for word, with the summary of what came before.
    std::vector<AgentMessage> GetActiveAgentMessages(const std::string& session);
    // Puts the summary in the place of the rows up to `last_id`.
    void AddSummaryMessage(const std::string& session, const std::string& summary, std::int64_t last_id);

    std::vector<AgentMessage> GetAllAgentMessages(const std::string& session);
    // What tools have answered that matches this pattern of SQL, also what a summary stands for.
    std::vector<std::string> GetToolResults(const std::string& session, std::string_view like);
    struct Page {
        std::vector<AgentMessage> list;
        bool hasMore = false;  // there are older ones
    };
    // The newest rows before this id; 0: the newest of all.
    Page GetAgentMessagesPage(const std::string& session, std::int64_t before_id, std::int64_t limit);
    // All from this row on.
    std::vector<AgentMessage> GetAgentMessagesFrom(const std::string& session, std::int64_t id);
    // Throws Error unless this is something that the person has said in the session. `last_seen` is the last of these
    // messages that the person has seen: whoever replaces one must know what goes with it. 0: it doesn't matter.
    void CheckUserMessage(const std::string& session, std::int64_t id, std::int64_t last_seen = 0);

    // Throws Error unless the session's last question is still the one to which the picture belongs.
    void AddPicture(AgentPicture picture);
    std::optional<AgentPicture> GetPicture(const std::string& uid);

    // Both return how many rows are gone. Cutting a conversation brings back the rows whose summary goes.
    std::int64_t ClearAgentMessages(const std::string& session);
    std::int64_t DeleteAgentMessagesFrom(const std::string& session, std::int64_t id);

private:
    storage::Databases& databases_;
    base::UidGenerator& uids_;
};

}  // namespace agents
