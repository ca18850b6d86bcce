#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "ai/models/message.h"
#include "base/time.h"

// What an agent can do. The loop knows tools only by this contract.
namespace agents {

class ToolContext;

struct Param {
    std::string name;
    bool required = false;
    std::string type = {};  // of the JSON schema; "": "string"
    std::string description = {};
};

// A call that the model asks for.
struct ToolCall : ai::FunctionCall {
    // The argument as text, "" when it is missing. Lists and objects give their JSON.
    std::string Str(std::string_view key) const;
    // A list's elements, or the pieces of a text between line breaks, blanks, commas and semicolons; never an empty
    // one.
    std::vector<std::string> Strings(std::string_view key) const;
    // All arguments as JSON with sorted keys, "" when there are none.
    std::string ArgsJson() const;
};

struct AskUserPayload {
    std::string question;
    std::vector<std::string> options;
    std::string selectType;  // "single" or "multiple"
};

// Stands for an empty result, which some models take for a missing one. Later runs send the same again.
inline constexpr std::string_view kNoOutput = "(no output)";

struct ToolResult {
    std::string observation;     // what the model reads
    std::int64_t firstLine = 0;  // of the observation, where further calls can ask for lines by their numbers
    std::string argsSummary;     // for people; "": the arguments
    bool hasFailed = false;
    std::int64_t cost = 0;        // whole seconds
    std::string subExecutionUid;  // of a run that the tool has started
    base::Time startTime;
    // At most one of these: it ends the agent's run.
    bool isCompletion = false;  // with `observation` as the answer
    bool isEndSession = false;
    bool isAskUser = false;
    AskUserPayload askUser;
    json::Value payload;  // of a completion, for the host

    bool EndsRun() const { return isCompletion || isEndSession || isAskUser; }
};

struct Tool {
    std::string name;
    std::string display;       // for people
    bool isLifecycle = false;  // ends runs
    std::string description;
    std::vector<Param> params;
    std::vector<std::string> requires_ = {};  // the tools on which parts of the description depend
    bool sequential = false;                  // its calls never overlap others of the same turn
    int concurrency = 0;                      // how many calls of a turn may run at once; 0: any number
    // May run on several threads at once. An Error becomes the observation.
    std::function<ToolResult(ToolContext&, const ToolCall&)> run;
};

}  // namespace agents
