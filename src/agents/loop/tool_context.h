#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>

#include "agents/loop/reach.h"
#include "agents/loop/tool.h"
#include "base/files/paths.h"

namespace agents {

class SeenVersions;

// Hears what a run does, on any thread.
class EventSink {
public:
    virtual ~EventSink() = default;
    // What the model has said before it called a tool.
    virtual void OnStepMarkdown(const std::string& text, const std::string& tool) = 0;
    // The outcome of a tool, reported by the tool itself; without `error` it has succeeded.
    virtual void OnToolResult(const std::string& title, const std::string& result, const std::string& error) = 0;
};

// The node of a workflow that hosts a run.
struct HostNode {
    std::string executionUid;  // "": none does
    std::int64_t workflowId = 0;
    std::string appInstId;
    std::string name;
    std::int64_t depth = 0;   // how many agents have started each other's workflows in a row to get here
    bool byStranger = false;  // no member of the project has begun the run
};

// For whom and where a run works. Its tools share it, on any thread, and don't change it.
class ToolContext {
public:
    std::string project;
    std::string user;
    std::string lang;      // of the person; "": nobody knows it
    std::string address;   // at which that person has opened this server; "": the one of its settings
    std::string timeZone;  // the same of that person's clock
    std::string executionUid;
    HostNode node;
    std::string chatId;  // of a chat platform's conversation
    std::string bot;
    std::string sessionUid;
    std::string product;
    std::string model;
    double temperature = 0;
    std::string apiKey;
    std::stop_token stop;

    bool isWatched = false;  // by a person, who can stop it
    bool enableStepOutput = false;
    EventSink* sink = nullptr;
    std::function<std::string(const std::string& text)> stepMarkdown = {};  // rewrites steps for the sink
    // Without these two, the host can't deliver files or questions.
    std::function<void(const base::NamedFile& file)> fileSender = {};
    std::function<void(const AskUserPayload& question)> followupEmitter = {};
    // What a command prints while it runs, for who watches. On any thread.
    std::function<void(const ToolCall& call, std::string_view piece)> outputEmitter = {};

    Reach reach;
    // It has the tools that tell how a workflow's run gets on, so it waits no longer than this for one.
    bool readsRuns = false;
    std::chrono::milliseconds patience{30'000};
    std::shared_ptr<SeenVersions> seen = {};  // by this conversation, also in its earlier runs

    void EmitStep(const std::string& text, const std::string& tool) const;
    void EmitToolResult(const std::string& title, const std::string& result, const std::string& error = {}) const;
};

}  // namespace agents
