#include "agents/hosts/host_services.h"

#include "agents/hosts/work_places.h"
#include "base/log/log.h"
#include "config/settings.h"

namespace agents {

std::unique_ptr<TraceRecorder> HostServices::Trace(const WebChatConfig& config, const std::string& prompt) const {
    if (!settings.agentTraceEnable) return nullptr;
    AgentTrace trace = config.origin;
    trace.sessionId = config.sessionUid;
    trace.agentUid = config.agentUid;
    trace.agentName = config.agentName;
    trace.prompt = prompt;
    trace.user = config.user;
    trace.project = config.project;
    trace.product = config.product;
    trace.model = config.model;
    try {
        return std::make_unique<TraceRecorder>(traces, std::move(trace));
    } catch (const base::Error& error) {
        base::log::Warning("[agent_trace] create trace: {} {}", error.what(), error.Cause());
        return nullptr;
    }
}

ToolContext ContextFor(const WebChatConfig& config, const WorkPlace& place, const std::stop_token& stop) {
    ToolContext context;
    context.project = config.project;
    context.user = config.user;
    context.executionUid = config.node.executionUid.empty() ? config.sessionUid : config.node.executionUid;
    context.node = config.node;
    context.sessionUid = config.sessionUid;
    context.product = config.product;
    context.model = config.model;
    context.temperature = config.temperature;
    context.apiKey = config.apiKey;
    context.stop = stop;
    context.workDir = place.workDir;
    context.extraReadDirs = place.readDirs;
    context.closedFiles = place.closedFiles;
    context.mayWrite = config.mayWrite;
    context.staysInFolder = config.staysInFolder && place.isInProject;
    return context;
}

}  // namespace agents
