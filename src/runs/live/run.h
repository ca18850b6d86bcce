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

#include "runs/live/ledger.h"
#include "runs/records/execution.h"
#include "runs/records/local_variable.h"
#include "runs/records/status.h"
#include "runs/records/sub_execution.h"
#include "workflows/definition.h"

namespace runs {

// One pass of one node through a run.
struct Instance {
    int node = 0;
    int index = 0;      // which repetition of the node within the run
    int loopIndex = 0;  // which pass of its own repeat policy
    Status status = Status::Todo;
    int gateway = -1;  // the instance of the event gateway whose branch it begins

    // What its latest step got and gave. `parameters` is empty when nothing had to be resolved: then they are the
    // definition's.
    std::optional<json::Object> parameters;
    std::optional<json::Value> output;
    std::string error;
    base::Time startAt;
    base::Time endAt;

    int tries = 0;             // further runs after a failure
    base::Time until;          // it waits for this moment
    std::string triggerToken;  // names it to an outside caller
    std::string triggerData;   // what it was started or answered with
    bool answered = false;     // what it waited for has come

    bool stored = false;   // it has a row
    bool changed = false;  // the row is behind
    base::Time delayed;    // `until` as its row among those that wait for a time has it

    std::int64_t Cost() const;  // milliseconds; 0 until it has ended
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
    bool IsTest() const { return execution_.mode == kTest; }

    // Everything below is read and changed under this lock. Node code never runs under it.
    std::mutex mutex;

    Ledger ledger;
    Status status = Status::Todo;
    base::Time startAt;
    base::Time endAt;
    std::string output;     // what the waiting caller gets
    std::string error;      // the first failure that was neither ignored nor caught
    std::int64_t cost = 0;  // milliseconds, of all its steps

    const std::deque<Instance>& Instances() const { return instances_; }
    Instance& At(std::size_t number) { return instances_[number]; }
    const Instance& At(std::size_t number) const { return instances_[number]; }
    const workflows::Definition::Node& NodeOf(const Instance& instance) const { return definition_->At(instance.node); }

    // Queues a new instance; the row follows with the next save.
    std::size_t Queue(Instance instance);
    // Bring back what the rows hold.
    void Restore(Instance instance, Ledger::State state);
    void RestoreVariable(LocalVariableInst variable);
    void RestoreSelf();

    // The newest pass at each index of a node, -1 where an index was left out.
    const std::vector<int>& Passes(int node) const { return passes_[static_cast<std::size_t>(node)]; }
    bool HasRun(int node) const { return !Passes(node).empty(); }
    int NextIndex(int node) const { return static_cast<int>(Passes(node).size()); }
    const Instance* Newest(int node) const;
    std::optional<std::size_t> FindInstance(std::string_view node, std::int64_t index, std::int64_t loop_index) const;

    // The rows follow with the next save. A "fast" run has none while it is open.
    void Change(std::size_t number);
    void MarkDirty() { changed_ = changed_ || !is_fast_; }
    // A "fast" run that is over leaves one row with its whole document.
    void PersistAtEnd() { changed_ = true; }

    const std::map<std::string, LocalVariableInst>& Variables() const { return variables_; }
    void SetVariable(LocalVariableInst variable);

    // Takes every open instance out. True when that ends the run; else the steps that are at work end first.
    bool CancelAll();
    // What its nodes got and gave is lost.
    void ForgetResults();

    // Long steps look at it and end early.
    std::stop_token StopToken();
    void RequestStop();

    // The node instance of another run that started this one. Set before it begins.
    std::optional<SubExecution> link;
    void ChangeLink() { link_changed_ = true; }
    // Who waits for the run: called once, when it has ended or was told to stop, and that is durable; or when his
    // timeout has passed.
    std::function<void(Run&)> answer;
    bool late = false;  // the timeout came first

private:
    friend class Changes;
    friend class RunWriter;

    void Note(const Instance& instance, int number);

    const Execution execution_;
    const workflows::DefinitionPtr definition_;
    const bool is_fast_;
    std::deque<Instance> instances_;  // a deque, since steps hold on to theirs while others are added
    std::vector<std::vector<int>> passes_;
    std::map<std::string, LocalVariableInst> variables_;
    std::optional<std::stop_source> stop_;

    // What the rows still lack.
    bool stored_ = false;
    bool changed_;
    bool link_changed_ = false;
    std::vector<std::size_t> changed_instances_;
    std::vector<std::string> changed_variables_;
    // Saving: one at a time, in order.
    bool gave_up_ = false;  // its results can't be stored
    bool saving_ = false;
    bool save_again_ = false;
    std::vector<std::function<void()>> after_save_;
};

using RunPtr = std::shared_ptr<Run>;

}  // namespace runs
