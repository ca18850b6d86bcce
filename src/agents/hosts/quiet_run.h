#pragma once

#include <functional>
#include <stop_token>
#include <string>
#include <vector>

#include "agents/hosts/host_services.h"
#include "agents/tracing/trace_hook.h"

namespace agents {

// An agent at work that nobody watches: it can't ask back, and its words don't stream.
struct QuietRun {
    const WebChatConfig& config;
    std::string prompt;
    Messages history = {};
    std::vector<Tool> inlineTools = {};  // sub-agents
    std::vector<Hook*> hooks = {};
    TraceHook* trace = nullptr;
    std::stop_token stop = {};
    std::shared_ptr<SeenVersions> leader = {};  // what the agent has seen for which it works
};

// Never throws because of the model or a tool. Throws Error when the run can't begin.
RunResult RunQuietly(const HostServices& services, const QuietRun& run);

// Asks the run's model, and records that in `trace` unless it is null. `on_draft` gets the answer while it comes, each
// time whole as far as it has come.
LLMCaller QuietCaller(const HostServices& services, const WebChatConfig& config, bool thinking, TraceHook* trace,
                      std::function<void(const std::string&)> on_draft = {});

}  // namespace agents
