#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace storage {
class Connection;
}
namespace workflows {
struct Workflow;
}

namespace runs {

struct Execution;
struct Snapshot;

// Who starts a run, and how.
enum class StartKind : std::uint8_t {
    Trigger,  // the workflow's own trigger, such as a schedule or a message, or somebody who stands in for it
    Outside,  // somebody outside, by the workflow's address, its form or a bot: a stranger, unless the server knows him
    ByHand,   // a member of the project, without data
    Test,     // a member of the project in the editor, with the document as it stands there
    Repetition,  // a member of the project who repeats an earlier run
    Child,       // a node of another run
};

// The workflow that a run follows.
struct WorkflowToRun {
    std::int64_t id = -1;
    std::string name;
    std::string project;
    std::string owner;
    std::string triggerApp;  // the kind of its start node
    std::string engine;
    std::string document;  // its text, or "md5#" and the digest of a stored version
};

WorkflowToRun StoredWorkflow(const workflows::Workflow& workflow);

// The run, and its node, from which a start came.
struct ParentRun {
    std::string uid;
    std::string nodeId;
    std::string nodeName;
    std::int64_t agentDepth = 0;  // how many agents have started each other's workflows in a row to get there
};

// What this writes is stored together with a new run, whose uid it gets, or neither is: it may refuse the run by a
// failure.
using ExtraWrite = std::function<void(storage::Connection&, const std::string& uid)>;

// What becomes of a run when an outage hides whether it was stored. Its caller gets an error in any case.
enum class IfUnclear : std::uint8_t {
    Abort,   // the caller may start another one
    KeepIt,  // the caller tries again, and `extraWrite` refuses a second run
};

// All that a caller says of the run that it starts.
struct StartRequest {
    StartKind kind = StartKind::Trigger;
    WorkflowToRun workflow;               // a stored one may be named by its id alone
    std::string data;                     // what the start node gives
    std::optional<std::string> executor;  // on whose behalf it runs, if not on that of the workflow's owner
    // Whether somebody begins it who may not change the project: its agents have only what their author has chosen for
    // them. Nothing: as the kind says.
    std::optional<bool> byStranger;
    std::string begunBy;    // who has sent a form or pressed a button for it; "": nobody
    ParentRun parent;       // tells where the data came from; the run's end doesn't wake it
    std::string firstRun;   // of a repetition: the first run with this data
    std::string startNode;  // "" for the one of the trigger
    std::string endNode;    // "" for the one that the document names
    std::string callerCountry;
    std::string callerCity;
    // Not for `Runs::Call`, which may store the run only at its end.
    ExtraWrite extraWrite;
    IfUnclear ifUnclear = IfUnclear::Abort;
    // Called, on any thread, once it is certain that a run that was to be aborted doesn't begin.
    std::function<void()> whenAborted = {};
};

// Starts the workflow of an earlier run as it is stored now, and does with the data what that run would have done: what
// that one had marked as seen is new for it. A test's data is the sample that it was given. Nobody else's run waits for
// the repetition or shows it as its own. `run` needs its document.
StartRequest RepetitionOf(const Snapshot& run);

// Whether such a start is left out when the workflow's schedule forbids a second run beside an open one.
bool MayBeLeftOut(StartKind kind);

// The record of the new run, still without a uid.
Execution RecordOf(StartRequest&& request);

}  // namespace runs
