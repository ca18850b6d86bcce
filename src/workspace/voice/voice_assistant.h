#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "config/settings.h"
#include "workflows/binding.h"

namespace workspace {

// The words by which a voice assistant starts a workflow.
struct VoiceAssistantCmd {
    std::int64_t id = 0;
    std::int64_t workflowId = 0;
    std::string user;     // the workflow's owner
    std::string pattern;  // "exactly_match" or "fuzzy_match"
    std::string cmd;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(VoiceAssistantCmd, (), (id, workflowId, user, pattern, cmd, createAt, updateAt))

// How a voice assistant reaches its speech platform. One row for the whole server.
struct VoiceAssistantConfig {
    std::int64_t id = 0;
    std::string user;    // who saved it
    std::string apiKey;  // which platform it is
    std::string secretId;
    std::string secretKey;  // encrypted in the table
    bool enabled = false;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(VoiceAssistantConfig, (), (id, user, apiKey, secretId, secretKey, enabled, createAt, updateAt))

// What the server knows for voice assistants. They are programs of their own, which listen, compare what they hear with
// the commands, and start the workflows.
class VoiceAssistant final : public workflows::Binding {
public:
    VoiceAssistant(storage::Databases& databases, const config::CmdFlag& flag) : databases_(databases), flag_(flag) {}

    // The commands of these workflows, by the workflow's id.
    std::map<std::int64_t, std::string> GetCommands(const std::vector<std::int64_t>& workflow_ids);

    // With a readable secret key; without values when nothing was saved.
    VoiceAssistantConfig GetVoiceAssistantConfig();
    // A secret key that is empty, or as people see the stored one, keeps that.
    void AddOrUpdateVoiceAssistantConfig(VoiceAssistantConfig config);

    void Write(storage::Connection& connection, const workflows::Change& change) override;

private:
    VoiceAssistantConfig Read(storage::Connection& connection) const;

    storage::Databases& databases_;
    const config::CmdFlag& flag_;
};

}  // namespace workspace
