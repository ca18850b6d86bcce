#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "base/reason.h"

// The workflow document: what the editor draws, what is stored, and what a run shows with its results filled in.
// Members stand in the order of their JSON text, on which digests depend.
namespace workflows {

// What happens when a node fails: "ignore", "retry", "catch"; anything else throws.
struct ErrorHandler {
    std::string operation;
    std::int64_t retryCount = 0;
    std::int64_t retryInterval = 0;  // seconds
};
BOOST_DESCRIBE_STRUCT(ErrorHandler, (), (operation, retryCount, retryInterval))

struct StopCondition {
    std::int64_t index = 0;
    std::string type;
    std::string value1;
    std::string operation;
    std::string value2;
};
BOOST_DESCRIBE_STRUCT(StopCondition, (), (index, type, value1, operation, value2))

// Repeats a node when `loopType` is "for".
struct LoopHandler {
    std::string loopType;
    std::int64_t maxIteration = 0;
    bool enableStopCond = false;
    StopCondition stopCond;
};
BOOST_DESCRIBE_STRUCT(LoopHandler, (), (loopType, maxIteration, enableStopCond, stopCond))

// A node's input and output in a run. Times are local text with milliseconds.
struct AppRuntimeData {
    json::Object parameters;
    json::Array output;  // one element for each index
    std::string startAt;
    std::string endAt;
    std::string error;
    std::string status;
    std::int64_t index = 0;
    std::int64_t loopIndex = 0;
    std::string template_;
    std::string name;
    std::int64_t cost = 0;                   // milliseconds
    base::Reason reason;                     // of `error`
    std::string earlierError;                // of an earlier pass, if the latest one is well
    std::vector<std::int64_t> failedPasses;  // of several; the first pass is 1
    // What it took for answers (NodeType::ErrorStatusIn), each with its passes.
    std::map<std::string, std::vector<std::int64_t>> errorStatuses;

    static constexpr std::string_view kJsonOptional[] = {"reason", "earlierError", "failedPasses", "errorStatuses"};
};
BOOST_DESCRIBE_STRUCT(AppRuntimeData, (),
                      (parameters, output, startAt, endAt, error, status, index, loopIndex, template_, name, cost,
                       reason, earlierError, failedPasses, errorStatuses))

// A node.
struct AppData {
    std::int64_t index = 0;
    std::int64_t loopIndex = 0;
    std::string instId;
    std::string name;
    std::string desc;
    std::string ico;
    std::string template_;
    std::vector<double> positions;
    std::vector<std::string> connections;
    json::Object parameters;
    bool isInLoop = false;
    std::vector<std::string> exprNodeList;
    ErrorHandler errorHandler;
    LoopHandler loopHandler;
    bool isIgnore = false;
    bool enableDistributedLock = false;
    std::string eventGateway;
    std::optional<AppRuntimeData> runtime;

    static constexpr std::string_view kJsonOptional[] = {"ico"};
};
BOOST_DESCRIBE_STRUCT(AppData, (),
                      (index, loopIndex, instId, name, desc, ico, template_, positions, connections, parameters,
                       isInLoop, exprNodeList, errorHandler, loopHandler, isIgnore, enableDistributedLock, eventGateway,
                       runtime))

// A note on the editor's canvas.
struct StickyNote {
    std::string id;
    double x = 0;
    double y = 0;
    double width = 0;
    double height = 0;
    std::string content;
    std::string color;
    std::int64_t fontSize = 0;

    static constexpr std::string_view kJsonOptional[] = {"fontSize"};
};
BOOST_DESCRIBE_STRUCT(StickyNote, (), (id, x, y, width, height, content, color, fontSize))

struct WorkflowData {
    std::string uid;
    std::int64_t workflowId = 0;
    std::string name;
    bool storeInDb = false;
    bool enabled = false;
    bool agentEnabled = false;
    std::string desc;
    std::string startAppInstId;
    std::string endAppInstId;
    std::string engine;
    std::string status;
    std::string user;
    std::string project;
    std::string executor;
    std::string mode;
    std::string triggerData;
    std::string inputSchema;
    std::string outputSchema;
    std::vector<AppData> apps;
    std::string themeId;
    std::vector<StickyNote> stickyNotes;

    static constexpr std::string_view kJsonOptional[] = {"themeId", "stickyNotes"};
};
BOOST_DESCRIBE_STRUCT(WorkflowData, (),
                      (uid, workflowId, name, storeInDb, enabled, agentEnabled, desc, startAppInstId, endAppInstId,
                       engine, status, user, project, executor, mode, triggerData, inputSchema, outputSchema, apps,
                       themeId, stickyNotes))

// The text under which a document is stored. Equal documents give equal bytes, whatever the order in which a client
// wrote their parameters.
std::string DocumentText(const WorkflowData& document);

// The ids at the beginnings of the expressions in a node's parameters and stop condition, each once.
std::vector<std::string> GetAppDataExprNodeList(const AppData& app);

// A node as log lines name it.
std::string ToStringDesc(const AppData& app, int index, int loop_index);

}  // namespace workflows
