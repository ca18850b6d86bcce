/*
 * Keeps one run in memory as two sequences that grow together, the ledger with each instance's
 * state and the deque with its data, so that one number finds both. A table by node and index
 * leads to the newest instance there. What a "standard" run changes is noted in `unsaved` for the
 * next save, while a "fast" run skips most of those notes. Nothing here takes the run's mutex, so
 * whoever touches the changing state must hold it already.
 */
#include "runs/live/run.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace runs {
namespace {

// The type of the record's field picks the overload, so CopyChanging serves records with times as
// text and those with base::Time.
void Copy(base::Time from, std::string& to) { to = base::TimeText(from); }
void Copy(base::Time from, base::Time& to) { to = from; }

// Sets what changes while a run is open, so far as the record has it.
template <class Record>
void CopyChanging(const Run& run, Record& record) {
    record.status = Text(run.status);
    Copy(run.startAt, record.startAt);
    Copy(run.endAt, record.endAt);
    if constexpr (requires { record.workflowOutput; }) record.workflowOutput = run.output;
    if constexpr (requires { record.error; }) record.error = run.error;
}

}  // namespace

// Both counters must be one less than a power of two: 0, 1, 3 and 7 pass, 2 doesn't. Index 3 with
// loopIndex 2 is therefore not logged.
bool Instance::IsLogged() const {
    return std::has_single_bit(static_cast<unsigned>(index) + 1) &&
           std::has_single_bit(static_cast<unsigned>(loopIndex) + 1);
}

std::int64_t Instance::Cost() const {
    if (startAt == base::Time{} || endAt == base::Time{}) return 0;
    // Negative if the machine's clock was set back meanwhile.
    return std::max<std::int64_t>((endAt - startAt).count(), 0);
}

Run::Run(Execution execution, workflows::DefinitionPtr definition)
    : execution_(std::move(execution)),
      definition_(std::move(definition)),
      is_fast_(execution_.engine == kFast),
      passes_(definition_->Nodes().size()) {
    // A new "standard" run owes the database its record and its open row. RestoreSelf takes back
    // the first of these for a run that was read from its row.
    unsaved.record = !is_fast_;
    openRow.isRequired = !is_fast_;
}

std::size_t Run::Queue(Instance instance) {
    const std::size_t number = ledger.Queue();
    instances_.push_back(std::move(instance));
    // Must follow the push, because it writes `previous` into the stored instance.
    Note(instances_.back(), static_cast<int>(number));
    Change(number);
    return number;
}

// The position becomes the number, so instances must come back in their old order. Of two with the
// same node and index, the later one counts as the newest.
void Run::Restore(Instance instance, Ledger::State state) {
    instance.stored = true;
    ledger.Restore(state);
    instances_.push_back(std::move(instance));
    Note(instances_.back(), static_cast<int>(instances_.size() - 1));
}

void Run::RestoreSelf() {
    status = ToStatus(execution_.status);
    startAt = base::TimeFromText(execution_.startAt);
    endAt = base::TimeFromText(execution_.endAt);
    output = execution_.workflowOutput;
    hasAnswered = execution_.hasAnswered;
    error = execution_.error;
    isStored = true;
    unsaved.record = false;
}

const std::string& Run::TestUid() const {
    static const std::string none;
    if (IsTest()) return Uid();
    return link ? link->testUid : none;
}

const std::string& Run::SharedId() const {
    return link && execution_.firstUid.empty() ? link->callId : execution_.firstUid;
}

// A link with pUid "b" and firstUid "a" gives "a"; if its firstUid is empty, the direct caller "b"
// is the first.
const std::string& Run::FirstCaller() const {
    if (!link) return Uid();
    return link->firstUid.empty() ? link->pUid : link->firstUid;
}

void Run::Note(Instance& instance, int number) {
    auto& passes = passes_[static_cast<std::size_t>(instance.node)];
    const auto index = static_cast<std::size_t>(instance.index);
    // Indexes that were left out get -1. If a node first runs at index 2 as number 5, its list is
    // {-1, -1, 5}; a repetition there as number 9 replaces the 5 and keeps it as `previous`.
    if (index >= passes.size()) passes.resize(index + 1, -1);
    instance.previous = std::exchange(passes[index], number);
}

const Instance* Run::Newest(int node) const {
    const auto& passes = Passes(node);
    // The last entry is never -1, since Note lengthens the list only to fill its end. Newest means
    // the highest index here, not the latest queued.
    return passes.empty() ? nullptr : &instances_[static_cast<std::size_t>(passes.back())];
}

int Run::NewestAt(int node, std::int64_t index) const {
    const auto& passes = Passes(node);
    return index >= 0 && index < std::ssize(passes) ? passes[static_cast<std::size_t>(index)] : -1;
}

std::optional<std::size_t> Run::FindInstance(std::string_view node, std::int64_t index, std::int64_t loop_index) const {
    const int place = definition_->Find(node);
    if (place == workflows::Definition::kUnknown) return std::nullopt;
    // A run may have a million instances, and what is asked for is nearly always the newest.
    const int newest = NewestAt(place, index);
    // Without any pass at this index the scan below would find nothing either.
    if (newest < 0) return std::nullopt;
    if (const auto number = static_cast<std::size_t>(newest); instances_[number].loopIndex == loop_index) return number;
    // Only an earlier pass of the node's repeat policy gets here, at the price of a walk through
    // the instances.
    for (std::size_t number = 0; number < instances_.size(); ++number) {
        const Instance& instance = instances_[number];
        if (instance.node == place && instance.index == index && instance.loopIndex == loop_index) return number;
    }
    return std::nullopt;
}

InstanceKey Run::KeyOf(const Instance& instance) const {
    return {execution_.project, execution_.uid, NodeOf(instance).app->instId, instance.index, instance.loopIndex};
}

Execution Run::CurrentRecord() const {
    // `execution_` keeps the values with which the object was made, so the present ones are laid
    // over a copy.
    Execution record = execution_;
    CopyChanging(*this, record);
    return record;
}

void Run::CopyTo(ListedExecution& entry) const {
    entry.Take(execution_);
    CopyChanging(*this, entry);
}

bool Run::Wake(std::size_t number) {
    if (ledger.Wake(number) != Ledger::Woken::Queued) return false;
    Change(number);
    return true;
}

void Run::Cancel(std::size_t number, Status as, CancelReason reason) {
    // When the ledger refuses, the instance keeps its status and end time. CancelAll counts on
    // that, as it tries every number.
    if (!ledger.Cancel(number)) return;
    instances_[number].status = as;
    instances_[number].endAt = base::Now();
    Change(number);
    NoteCancelled(number, reason);
}

// Only a node with an effect that has begun can have stored something.
void Run::NoteCancelled(std::size_t number, CancelReason reason) {
    const Instance& instance = instances_[number];
    if (!is_fast_ && !NodeOf(instance).type->effect.empty() && instance.startAt != base::Time{})
        unsaved.cancelled.emplace_back(number, reason);
}

bool Run::CancelAll() {
    // If nothing was open before, the answer is false, so a repeated call doesn't report the end
    // of the run again.
    const bool was_open = ledger.Open() > 0;
    RequestStop();
    for (std::size_t number = 0; number < ledger.Size(); ++number) Cancel(number, Status::Stop, CancelReason::Stopped);
    return was_open && ledger.Open() == 0;
}

bool Run::HasUnsaved() const {
    // The open row counts as unsaved in both directions: it is needed but missing, or still there
    // after the run's end. So do signals that are applied but not yet deleted, such as 5 against
    // 3.
    return !unsaved.IsEmpty() || openRow.exists != NeedsOpenRow() || openRow.appliedSignals > openRow.deletedSignals;
}

OpenRun Run::OpenRecord() const {
    return {.uid = execution_.uid,
            .project = execution_.project,
            // A schedule that waits for the workflow's open runs doesn't wait for a test.
            .workflowId = IsTest() ? 0 : execution_.workflowId,
            .owner = openRow.owner,
            .fence = openRow.fence,
            .signals = openRow.appliedSignals,
            .fast = is_fast_,
            .needsSlot = openRow.needsSlot};
}

bool Run::IsIdleSince(base::SteadyTime moment) const {
    // A run with nothing open is over rather than idle. A save at exactly `moment` is not early
    // enough.
    if (!openRow.exists || saves.Now() != SaveState::Is::Resting || openRow.savedAt >= moment || ledger.Open() == 0)
        return false;
    for (std::size_t number = 0; number < ledger.Size(); ++number)
        if (ledger.At(number) != Ledger::State::Waiting && ledger.At(number) != Ledger::State::Gone) return false;
    return true;
}

DueTime Run::NextWakeUp() const {
    DueTime next;
    for (std::size_t number = 0; number < ledger.Size(); ++number) {
        const DueTime& until = instances_[number].until;
        // Wake leaves `until` as it was, so a queued instance can still carry an old time; only
        // the state tells whether it counts.
        if (ledger.At(number) != Ledger::State::Waiting || !until.IsSet()) continue;
        if (!next.IsSet() || until.steady < next.steady) next = until;
    }
    return next;
}

SaveState::Callbacks Run::Drop() {
    RequestStop();
    // Goes to the ledger directly instead of through Cancel, which would mark the instances as
    // changed and note cancellations for a save.
    for (std::size_t number = 0; number < ledger.Size(); ++number) ledger.Cancel(number);
    return saves.Drop();
}

void Run::ForgetResults(const std::string& error, const base::Reason& reason) {
    constexpr std::size_t kShort = 1000;
    output.clear();
    unsaved.nodeWrites.clear();
    for (Instance& instance : instances_) {
        // Has to be worked out before the output is reset below. A "fast" run never sets
        // `changed`, so all its finished instances with an output fail; in a "standard" run those
        // without unsaved changes stay Done.
        const bool fails = instance.status == Status::Done && instance.output && (instance.changed || is_fast_);
        instance.parameters.reset();
        instance.output.reset();
        instance.triggerData.clear();
        instance.reason.reset();
        if (fails) {
            instance.status = Status::Error;
            instance.error = error;
            if (!reason.empty()) instance.reason = std::make_shared<const base::Reason>(reason);
        }
        // Applies to older errors too, and to the one just set: each keeps at most 1000 bytes.
        if (instance.error.size() > kShort) instance.error.resize(kShort);
    }
}

void Run::Change(std::size_t number) {
    // The flag keeps a number from being listed twice. Whoever empties the list must clear the
    // flags as well, or later changes to those instances would be missed.
    if (is_fast_ || instances_[number].changed) return;
    instances_[number].changed = true;
    unsaved.instances.push_back(number);
}

void Run::SetVariable(LocalVariableInst variable) {
    if (!is_fast_) unsaved.variables.push_back(variable.variableName);
    RestoreVariable(std::move(variable));
}

void Run::RestoreVariable(LocalVariableInst variable) {
    // Copied first, because the variable that holds the name is moved into the map in the same
    // call.
    std::string name = variable.variableName;
    variables_.insert_or_assign(std::move(name), std::move(variable));
}

// An error that the run has recorded goes before the text about stopping, and `is` stays at Ended,
// even if the run is still open.
Result Run::CurrentResult() const {
    Result result{.uid = Uid(), .status = status, .output = output, .error = error};
    // Somebody has stopped it; a run that ends itself with a "stop" node has done what it should.
    if (result.error.empty() && result.status != Status::Done && stop_ && stop_->stop_requested())
        result.error = "the run was stopped";
    return result;
}

std::stop_token Run::StopToken() {
    if (!stop_) stop_.emplace();
    return stop_->get_token();
}

void Run::RequestStop() {
    // The source is made by whichever comes first, the request or the first token. A token taken
    // after the request thus reports the stop at once.
    if (!stop_) stop_.emplace();
    stop_->request_stop();
}

}  // namespace runs
