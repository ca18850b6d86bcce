#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "storage/record.h"

namespace agents {

// One row of a conversation: what somebody has said, or a tool's call with its result.
struct AgentMessage {
    std::int64_t id = 0;
    std::string uid;
    std::string sessionId;
    std::string role;  // "user", "assistant", "tool" or "summary"
    std::string content;
    std::string toolName;
    std::string toolArgs;
    std::string toolResult;
    std::string metadata;  // MessageMeta
    int summarized = 0;    // 1: a later summary stands for it
    int isSummary = 0;
    std::string raw;  // what the model has written; never shown to people
    base::Time createAt;

    static constexpr std::string_view kJsonOptional[] = {"toolName", "toolArgs", "toolResult", "metadata", "raw"};
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(AgentMessage, (),
                      (id, uid, sessionId, role, content, toolName, toolArgs, toolResult, metadata, summarized,
                       isSummary, raw, createAt))

}  // namespace agents
