#pragma once

#include <string>
#include <vector>

#include "agents/traces/agent_traces.h"
#include "base/files/paths.h"

namespace agents {

// What a model was sent and has answered, clipped to what an export has room for.
struct TraceExportPayload {
    std::string spanUid;
    std::int64_t turn = 0;
    std::string status;
    std::int64_t requestBytes = 0;
    std::int64_t responseBytes = 0;
    bool truncated = false;
    bool clipped = false;
    bool omitted = false;  // the file had no room for it
    std::string request;
    std::string response;
    std::string note;

    static constexpr std::string_view kJsonOptional[] = {"status",  "requestBytes", "responseBytes", "truncated",
                                                         "clipped", "omitted",      "request",       "response"};
};
// The note stands beside the calls.
BOOST_DESCRIBE_STRUCT(TraceExportPayload, (),
                      (spanUid, turn, status, requestBytes, responseBytes, truncated, clipped, omitted, request,
                       response))

// In the order of the spans. Those without a stored call are left out.
std::vector<TraceExportPayload> CollectTracePayloads(AgentTraces& traces, const std::vector<AgentTraceSpan>& spans);

struct TraceExportFile {
    std::string path;
    std::string relPath;  // within the project's folder
    std::int64_t size = 0;
    std::int64_t spans = 0;
    std::int64_t payloads = 0;
    std::int64_t clipped = 0;
    std::int64_t pruned = 0;  // older exports that had to go
};
BOOST_DESCRIBE_STRUCT(TraceExportFile, (), (path, relPath, size, spans, payloads, clipped, pruned))

// Writes the whole trace as one JSON file into the project's folder `space`, which keeps the latest exports of a week.
TraceExportFile ExportTraceFile(const std::string& space, const std::vector<AgentTraceSpan>& spans,
                                std::vector<TraceExportPayload> payloads, const AgentTrace& trace);
void RemoveTraceExport(const base::Folder& space, const std::string& trace);
// Removes the others. Returns how many there were.
std::int64_t PruneTraceExports(const base::Folder& space);

}  // namespace agents
