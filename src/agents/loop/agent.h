#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "agents/loop/compaction.h"
#include "agents/loop/profile.h"
#include "agents/loop/tool_context.h"
#include "base/reason.h"

namespace agents {

// Follows a run, on the run's thread. A host overrides what it needs.
class Hook {
public:
    virtual ~Hook() = default;

    virtual void OnTurnStart(int /*turn*/) {}
    virtual void OnToolCallsStart(int /*turn*/, const std::vector<ToolCall>& /*calls*/) {}
    virtual void OnToolStart(const ToolCall& /*call*/) {}
    virtual void OnToolResult(const ToolCall& /*call*/, const ToolResult& /*result*/) {}
    // Ends the run before the turn's model call.
    virtual bool ShouldStop(int /*turn*/) { return false; }
};

struct ToolCallRecord {
    int turn = 0;
    ToolCall call;
    ToolResult result;
};

struct CompactionEvent {
    int turn = 0;
    std::size_t summarized = 0;  // so many messages behind the first of the whole conversation, also of this run
    std::size_t messagesBefore = 0;
    std::size_t messagesAfter = 0;
    std::int64_t tokensBefore = 0;
    std::int64_t tokensAfter = 0;
    std::string summary;
    base::Time startedAt;
    base::Time finishedAt;
};

namespace stop_reason {
inline constexpr std::string_view kCompletion = "completion";
inline constexpr std::string_view kEndSession = "end_session";
inline constexpr std::string_view kAskUser = "ask_user";
inline constexpr std::string_view kStopped = "stopped";
inline constexpr std::string_view kError = "error";
inline constexpr std::string_view kMaxTurns = "max_turns";
}  // namespace stop_reason

struct RunResult {
    std::string stopReason;
    std::exception_ptr error;  // of kError
    base::Reason whyStopped;   // of kStopped, as the pages tell it, where a conversation knows that
    std::string completion;    // the final answer
    bool isCutOff = false;     // it has reached its maximum length
    bool hasLeftOut = false;   // the model hasn't read all that was said, nor a summary of it
    std::optional<AskUserPayload> askUser;
    json::Value payload;  // of the tool that has completed the run
    int turns = 0;
    // The whole conversation. It may end with calls that nobody has answered.
    Messages messages;
    // Of all calls, also those that made summaries.
    std::int64_t promptTokens = 0;
    std::int64_t completionTokens = 0;
    std::int64_t cachedTokens = 0;
    int llmCalls = 0;
    std::string lastFinishReason;
    std::vector<ToolCallRecord> toolCalls;
    std::vector<CompactionEvent> compactions;
};

// Lets a model work with tools until it is done. It knows neither where the conversation takes place nor who stores it.
struct Agent {
    const Profile& profile;
    const Tools& tools;
    ToolContext& context;
    LLMCaller model;
    LLMCaller summaries;  // the same for summaries of the conversation, which nobody watches
    std::vector<Hook*> hooks = {};

    // `messages` begins with the system prompt and ends with what the user has said. Never throws because of the model
    // or a tool.
    RunResult Run(Messages messages, const std::stop_token& stop) const;
};

}  // namespace agents
