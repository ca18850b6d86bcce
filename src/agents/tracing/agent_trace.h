#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "storage/record.h"

namespace agents {

// What one run of an agent was, and what it has cost.
struct AgentTrace {
    static constexpr std::string_view kRunning = "running";
    static constexpr std::string_view kDone = "done";
    static constexpr std::string_view kError = "error";

    std::int64_t id = 0;
    std::string uid;
    std::string sessionId;
    std::string source = "chat";
    std::string sourceUid;
    std::string agentUid;
    std::string agentName;
    std::string prompt;  // one line of it
    std::int64_t workflowId = 0;
    std::string workflowName;
    std::string executionUid;
    std::string nodeKey;
    std::string nodeName;
    std::string user;
    std::string project;
    std::string product;
    std::string model;
    std::string status{kRunning};  // or "done", "stopped", "error"
    std::string stopReason;        // how the loop ended, or "config_error", "interrupted"
    std::string error;
    std::int64_t turns = 0;
    std::int64_t llmCalls = 0;
    std::int64_t toolCalls = 0;
    std::int64_t compactions = 0;
    std::int64_t promptTokens = 0;
    std::int64_t completionTokens = 0;
    std::int64_t cachedTokens = 0;
    base::Time startedAt;
    base::Time finishedAt;
    std::int64_t durationMs = 0;
    base::Time createAt;
    // How often each tool was called and how often it failed, {"bash":[3,1]}, so that figures needn't look at the
    // spans. Written when the trace ends.
    std::string tools;

    static storage::Layout Table();
    // What its end leaves as it was when it began.
    static constexpr std::string_view kStaying[] = {
        "uid",    "sessionId",  "source",       "sourceUid",    "agentUid", "agentName",
        "prompt", "workflowId", "workflowName", "executionUid", "nodeKey",  "nodeName",
        "user",   "project",    "product",      "model",        "startedAt"};
};
BOOST_DESCRIBE_STRUCT(AgentTrace, (),
                      (id, uid, sessionId, source, sourceUid, agentUid, agentName, prompt, workflowId, workflowName,
                       executionUid, nodeKey, nodeName, user, project, product, model, status, stopReason, error, turns,
                       llmCalls, toolCalls, compactions, promptTokens, completionTokens, cachedTokens, startedAt,
                       finishedAt, durationMs, createAt, tools))

// A step of it: "turn", "llm", "tool", "compaction", "followup", "stop" or "subagent".
struct AgentTraceSpan {
    std::int64_t id = 0;
    std::string uid;
    std::string traceUid;
    std::string parentUid;
    std::int64_t seq = 0;
    std::int64_t turn = 0;
    std::string type;
    std::string name;
    std::string displayName;
    std::string status{AgentTrace::kRunning};
    std::string callId;
    std::string toolKey;
    std::string args;
    std::string result;
    std::string error;
    base::Time startedAt;
    base::Time finishedAt;
    std::int64_t durationMs = 0;
    std::int64_t tokensIn = 0;
    std::int64_t tokensOut = 0;
    std::string meta;

    static storage::Layout Table();
    // What its end leaves as it was when it began.
    static constexpr std::string_view kStaying[] = {"uid",  "traceUid",    "parentUid", "seq",     "turn", "type",
                                                    "name", "displayName", "callId",    "toolKey", "args", "startedAt"};
};
BOOST_DESCRIBE_STRUCT(AgentTraceSpan, (),
                      (id, uid, traceUid, parentUid, seq, turn, type, name, displayName, status, callId, toolKey, args,
                       result, error, startedAt, finishedAt, durationMs, tokensIn, tokensOut, meta))

// What a model was sent and has answered, for a span of the type "llm".
struct AgentTraceLLMCall {
    std::int64_t id = 0;
    std::string uid;
    std::string traceUid;
    std::string spanUid;
    std::int64_t turn = 0;
    std::string requestJson;
    std::string responseJson;
    std::string encoding;  // of both texts: "plain", or "gzip" for Base64 of gzip
    bool truncated = false;
    std::int64_t requestBytes = 0;
    std::int64_t responseBytes = 0;
    std::int64_t ttftMs = 0;  // until the first piece of the answer
    std::int64_t durationMs = 0;
    std::int64_t promptTokens = 0;
    std::int64_t completionTokens = 0;
    std::int64_t cachedTokens = 0;
    std::string finishReason;
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(AgentTraceLLMCall, (),
                      (id, uid, traceUid, spanUid, turn, requestJson, responseJson, encoding, truncated, requestBytes,
                       responseBytes, ttftMs, durationMs, promptTokens, completionTokens, cachedTokens, finishReason,
                       createAt))

// As it is shown and exported: without its sum of tools, and a time that isn't set is null.
template <class T>
json::Object TraceView(const T& row) {
    json::Object view = json::ToValue(row).as_object();
    view.erase("tools");
    if (row.finishedAt == base::Time()) view["finishedAt"] = nullptr;
    return view;
}

}  // namespace agents
