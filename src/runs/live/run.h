#pragma once

#include <cstddef>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "runs/live/branch_counts.h"
#include "runs/live/caller_state.h"
#include "runs/live/due_time.h"
#include "runs/live/ledger.h"
#include "runs/live/open_row.h"
#include "runs/live/save_state.h"
#include "runs/live/timers.h"
#include "runs/live/unsaved.h"
#include "runs/records/execution.h"
#include "runs/records/local_variable.h"
#include "runs/records/open_run.h"
#include "runs/records/run_signal.h"
#include "runs/records/status.h"
#include "runs/records/sub_execution.h"
#include "runs/records/week.h"
#include "workflows/document/definition.h"

namespace runs {

// One pass of one node through a run.
struct Instance {
    int node = 0;
    int index = 0;      // which repetition of the node within the run
    int loopIndex = 0;  // which pass of its own repeat policy
    int previous = -1;  // the instance before it at the same index, if its node repeats itself
    Status status = Status::Todo;
    int gateway = -1;  // the instance of the event gateway whose branch it begins
    int pass = -1;     // the instance that began the pass of the innermost loop to which this one belongs

    // With which node the run went on from here, or one of these. Where another branch has won a race, with that one.
    static constexpr int kAllConnections = -2;
    static constexpr int kNowhere = -3;
    static constexpr int kBranchEnded = -4;  // which is no decision against what lies behind
    int next = kAllConnections;

    // The input and output of its latest step. `parameters` is empty when nothing had to be resolved: then they are the
    // definition's.
    std::optional<json::Object> parameters;
    std::optional<json::Value> output;
    bool isOnlyPrinted = false;  // the output is what a script had printed before it failed, and no expression reads it
    std::string error;
    std::shared_ptr<const base::Reason> reason;  // of the error; a pointer, since most instances have none
    base::Time startAt;
    base::Time endAt;

    int tries = 0;             // retries after a failure
    DueTime until;             // when it wakes up: at its deadline, or at the end of the delay before a retry
    DueTime deadline;          // the node's own deadline for its wait
    bool timedOut = false;     // the deadline had passed when its step began
    std::string triggerToken;  // names it to an outside caller
    std::string triggerData;   // what it was started or answered with
    bool answered = false;     // what it waited for has come

    bool stored = false;   // it has a row
    bool changed = false;  // it has unsaved changes
    DueTime delayed;       // the stored value of `until`, in the delay queue

    std::int64_t Cost() const;  // milliseconds; 0 until it has ended
    // Whether the log tells of its failure. A node may fail on each of a million passes, so of the first, the second,
    // the fourth and so on.
    bool IsLogged() const;
};

// A run while it is open, or as it is read back. Both engines work on this object; for "standard" its rows follow.
class Run : public std::enable_shared_from_this<Run> {
public:
    Run(Execution execution, workflows::DefinitionPtr definition);
    Run(const Run&) = delete;

    // These never change.
    const Execution& Record() const { return execution_; }
    const std::string& Uid() const { return execution_.uid; }
    const workflows::Definition& Definition() const { return *definition_; }
    bool IsFast() const { return is_fast_; }
    // What its nodes do, they do; but nothing that they leave may decide about other runs, such as data seen.
    bool IsTest() const { return execution_.mode == kTest; }
    // The same for runs that a test has started: its number, or "" outside tests.
    const std::string& TestUid() const;
    // What this run and its repetitions share, and the runs that they start in the same place; "" for a first run.
    const std::string& SharedId() const;
    // For whom it works: the run that nobody has called, but that has called this one, or its caller, and so on.
    const std::string& FirstCaller() const;

    // Everything below is read and changed under this lock. Node code never runs under it.
    mutable std::mutex mutex;

    Ledger ledger;
    BranchCounts branches;
    Status status = Status::Todo;
    base::Time startAt;
    base::Time endAt;
    std::string output;         // the result for a waiting caller
    bool hasAnswered = false;   // a node has set it, even if it is empty
    std::string error;          // the first failure that was neither ignored nor caught
    std::int64_t cost = 0;      // milliseconds, of all its steps but a start that only waits
    std::size_t loopBytes = 0;  // about so many, of what the steps in its loops were given and have given

    const std::deque<Instance>& Instances() const { return instances_; }
    Instance& At(std::size_t number) { return instances_[number]; }
    const Instance& At(std::size_t number) const { return instances_[number]; }
    const workflows::Definition::Node& NodeOf(const Instance& instance) const { return definition_->At(instance.node); }

    InstanceKey KeyOf(const Instance& instance) const;
    // The record with the status, times, output and error of this moment.
    Execution CurrentRecord() const;
    void CopyTo(ListedExecution& entry) const;  // the same, as lists show it

    // Queues a new instance; the row follows with the next save.
    std::size_t Queue(Instance instance);
    // Bring back what the rows hold.
    void Restore(Instance instance, Ledger::State state);
    void RestoreVariable(LocalVariableInst variable);
    void RestoreSelf();

    // The newest pass at each index of a node, -1 where an index was left out.
    const std::vector<int>& Passes(int node) const { return passes_[static_cast<std::size_t>(node)]; }
    // One of these; -1, too, where the node hasn't come so far.
    int NewestAt(int node, std::int64_t index) const;
    bool HasRun(int node) const { return !Passes(node).empty(); }
    int NextIndex(int node) const { return static_cast<int>(Passes(node).size()); }
    const Instance* Newest(int node) const;
    std::optional<std::size_t> FindInstance(std::string_view node, std::int64_t index, std::int64_t loop_index) const;

    // Marks an instance as changed, for the next save. A "fast" run has no rows while it is open.
    void Change(std::size_t number);
    void MarkDirty() { unsaved.record = unsaved.record || !is_fast_; }
    // A "fast" run that is over leaves one row with its whole document.
    void PersistAtEnd() { unsaved.record = true; }

    // Those that it has set.
    const std::map<std::string, LocalVariableInst>& Variables() const { return variables_; }
    void SetVariable(LocalVariableInst variable);
    // Of the workflow's variables, by name: what holds until the run sets them (LocalVariables::ReadInitialValues).
    std::map<std::string, std::string> initialValues;

    // Written together with the next save, or not at all.
    void AddNodeWrite(Write write) { unsaved.nodeWrites.push_back(std::move(write)); }
    void AddClosingWrite(ClosingWrite write) { unsaved.closingWrites.push_back(std::move(write)); }

    // True when the instance waited and is now queued.
    bool Wake(std::size_t number);
    // Cancels an instance; a running one ends without successors.
    void Cancel(std::size_t number, Status as, CancelReason reason);
    // Lets the next save tell the instance's node type that the wait is over.
    void NoteCancelled(std::size_t number, CancelReason reason);
    // Stops its steps and cancels every open instance. True when that ends the run; otherwise the running steps must
    // end first.
    bool CancelAll();
    // Discards the inputs and outputs of its nodes. Those whose results aren't stored yet have failed for this reason.
    void ForgetResults(const std::string& error, const base::Reason& reason);

    // Long steps check it and end early.
    std::stop_token StopToken();
    void RequestStop();

    // The node instance of another run that started this one. Set before it begins.
    std::optional<SubExecution> link;
    CallerState caller;
    // What those who wait hear at this moment.
    Result CurrentResult() const;
    bool hasTimeLimit = false;  // a timer will end it
    // Cancelled when the run leaves memory, and empty (nullopt) from then on.
    std::optional<std::vector<Timers::Id>> timers{std::in_place};

    // What its rows lack, and how far its saving has come. The RunWriter and its `Changes` alone take from these.
    Unsaved unsaved;
    SaveState saves;
    int refusals = 0;  // how often the database has refused its results, which are then forgotten
    bool HasUnsaved() const;

    // Whether it has a row of its own in `execution`, or its first save, which may still fail, is under way; where that
    // row was found, if the run was read from it.
    bool isStored = false;
    std::optional<Week> storedIn;

    // Who owns it.
    OpenRow openRow;
    // Whether that row is needed now. A "fast" run has one if others depend on knowing of it.
    bool NeedsOpenRow() const { return openRow.isRequired && !IsFinal(status); }
    OpenRun OpenRecord() const;
    bool IsAwaitingFirstSave() const { return !openRow.exists && !caller.IsWaiting(); }
    // Whether the run is only waiting, and was completely saved before this moment.
    bool IsIdleSince(base::SteadyTime moment) const;
    DueTime NextWakeUp() const;  // not set when no instance has a wake-up time

    // This process no longer owns it: its steps end, and nothing more of it is stored. Returns the calls that waited
    // for a save, to be discarded outside the lock.
    [[nodiscard]] SaveState::Callbacks Drop();
    bool IsDropped() const { return saves.Now() == SaveState::Is::Dropped; }

private:
    void Note(Instance& instance, int number);

    const Execution execution_;
    const workflows::DefinitionPtr definition_;
    const bool is_fast_;
    std::deque<Instance> instances_;  // a deque, since steps hold on to theirs while others are added
    std::vector<std::vector<int>> passes_;
    std::map<std::string, LocalVariableInst> variables_;
    std::optional<std::stop_source> stop_;
};

using RunPtr = std::shared_ptr<Run>;

}  // namespace runs
