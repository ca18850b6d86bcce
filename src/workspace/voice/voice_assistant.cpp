/*
 * Stores what voice assistants need: a command per workflow and one configuration for the server.
 * Write replaces a workflow's command whenever the workflow changes, and GetCommands looks these
 * rows up. The configuration's secret key is encrypted on its way into the table and decrypted by
 * Read, which both the getter and the update use.
 */
#include "workspace/voice/voice_assistant.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "base/crypto/crypto.h"
#include "base/text/values.h"
#include "engine/node.h"
#include "workflows/document/live_start.h"

namespace workspace {
namespace {

constexpr std::string_view kTrigger = "voice-assistant";

}  // namespace

std::map<std::int64_t, std::string> VoiceAssistant::GetCommands(const std::vector<std::int64_t>& workflow_ids) {
    std::map<std::int64_t, std::string> commands;
    // An empty list would give "in ()", which MySQL rejects.
    if (workflow_ids.empty()) return commands;
    // The ids are integers, so they can be part of the text: 3 and 5 give "where workflow_id in
    // (3,5)".
    const std::string where = fmt::format("where workflow_id in ({})", fmt::join(workflow_ids, ","));
    for (VoiceAssistantCmd& row : databases_.Main().Read(
             [&](storage::Connection& connection) { return connection.Select<VoiceAssistantCmd>(where); }))
        commands.emplace(row.workflowId, std::move(row.cmd));
    return commands;
}

void VoiceAssistant::Write(storage::Connection& connection, const workflows::Change& change) {
    // A document that can't be read any more keeps its command.
    if (change.after && !change.document) return;
    // Deleting first means that a repeated save leaves one row, and that a workflow which is gone,
    // or has another trigger or no live start, leaves none.
    connection.Delete<VoiceAssistantCmd>("where workflow_id=?", change.Id());
    if (!change.after || change.after->triggerApp != kTrigger) return;
    const workflows::AppData* const start = workflows::LiveStart(*change.document, kTrigger);
    if (!start) return;
    const engine::Settings settings(start->parameters);
    VoiceAssistantCmd command{.workflowId = change.Id(),
                              .user = change.after->user,
                              .pattern = settings.Text("pattern"),
                              .cmd = settings.Text("cmd")};
    connection.Insert(command);
}

VoiceAssistantConfig VoiceAssistant::GetVoiceAssistantConfig() {
    return databases_.Main().Read([this](storage::Connection& connection) { return Read(connection); });
}

VoiceAssistantConfig VoiceAssistant::Read(storage::Connection& connection) const {
    auto config = connection.Find<VoiceAssistantConfig>("order by id desc limit 1");
    if (!config) return {};
    try {
        if (!config->secretKey.empty()) config->secretKey = base::AesDecrypt(flag_.credentialKey, config->secretKey);
    } catch (const base::Error&) {
        // Earlier versions stored it as it is; the next write encrypts it.
    }
    return *std::move(config);
}

void VoiceAssistant::AddOrUpdateVoiceAssistantConfig(VoiceAssistantConfig config) {
    databases_.Main().Write([&](storage::Connection& connection) {
        const std::string stored = Read(connection).secretKey;
        VoiceAssistantConfig row = config;
        // The stored key has to be read before the rows are deleted below, since it may be kept.
        // It is plain here, and so is encrypted anew.
        if (row.secretKey.empty() || row.secretKey == base::MaskApiKey(stored)) row.secretKey = stored;
        if (!row.secretKey.empty()) row.secretKey = base::AesEncrypt(flag_.credentialKey, row.secretKey);
        // Without a condition this removes all rows, which keeps the table at a single one.
        connection.Delete<VoiceAssistantConfig>("");
        connection.Insert(row);
    });
}

}  // namespace workspace
