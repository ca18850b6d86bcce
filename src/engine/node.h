#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "engine/parameters/filled_text.h"
#include "runs/live/run.h"
#include "workflows/document/expression.h"

namespace accounts {
class EnvVars;
}

// What a kind of node is made of: a class derived from BaseApp, in a file of its own in src/nodes, beside the .json
// that describes it; and one line where the kinds are registered.
namespace engine {

struct Found;

// The result of one step of a node.
struct Outcome {
    enum class Kind : std::uint8_t {
        Done,        // its successors follow
        BranchEnds,  // done, and nothing follows
        Waits,       // it runs again when something wakes it
        Failed,      // the node's failure policy decides
        // Cut off, since its run was stopped or the server ends: nothing of this step counts. The next process treats
        // it as after a crash. Where neither is the case, it has failed.
        Interrupted,
    };
    Kind kind = Kind::Done;
    json::Value output;                 // null: none
    std::string error;                  // of Failed and Interrupted
    base::Reason reason;                // of Failed: what the editor's advice follows from
    bool isRepeatable = true;           // of Failed: whether the failure policy may run the step again
    bool isOnlyPrinted = false;         // of Failed: what the output is, see HavingPrinted
    std::optional<std::string> outlet;  // of Done: only the node that this parameter names follows
    std::optional<int> successor;       // of Done: only this node of the definition follows
    bool winsRace = true;               // of BranchEnds: the other branches of its race are cancelled
    bool race = false;                  // of Done: of the nodes that follow, the first to finish cancels the others
    base::Time until;                   // of Waits: its deadline; without one, an earlier step's still holds
    base::Time again;                   // of Waits: it runs again then, too, which is no time-out
    // Stored in one transaction with this outcome, in the project's database; never if the instance was cancelled.
    runs::Write write;

    Outcome Writing(runs::Write statements) && {
        write = std::move(statements);
        return std::move(*this);
    }
    // Its work is done, and only the result is of no use.
    Outcome WithoutRetry() && {
        isRepeatable = false;
        return std::move(*this);
    }
    // What a script had printed before it failed is for people: to expressions, it has given nothing.
    Outcome HavingPrinted(std::string_view text) && {
        isOnlyPrinted = !text.empty();
        if (isOnlyPrinted) output = json::Value(text);
        return std::move(*this);
    }
    Outcome AgainAt(base::Time moment) && {
        again = moment;
        return std::move(*this);
    }
};

// A node's settings, read leniently: numbers may be given as strings, and strings as numbers.
class Settings {
public:
    // `are_filled`: their expressions have become values. In a document they stand where a number will be.
    explicit Settings(const json::Object& values, bool are_filled = false) : values_(values), are_filled_(are_filled) {}

    std::string Text(std::string_view key) const;  // absent: ""
    std::string Trimmed(std::string_view key) const;
    // Absent or blank: 0. Throws Error for any other text that is no number, once they are filled.
    double Number(std::string_view key) const;
    std::int64_t Integer(std::string_view key) const;
    bool Flag(std::string_view key) const;                       // true, or the text "true"
    std::vector<std::string> Texts(std::string_view key) const;  // the elements of a list; none of anything else
    // The same where an expression may give a list of several elements, or the whole one. No blanks are around them.
    std::vector<std::string> AllTexts(std::string_view key) const;
    const json::Value* Find(std::string_view key) const { return values_.if_contains(key); }
    // Any node may have an exception branch, which doesn't count as one of its own settings.
    std::size_t Count() const { return values_.size() - values_.count("exception_branch"); }

private:
    const json::Object& values_;
    const bool are_filled_;
};

// Which instance of which run a node object works for.
struct NodeSetup {
    runs::Run& run;
    runs::Instance& instance;
    const json::Object& parameters;  // resolved
    accounts::EnvVars& environment;
    std::stop_token stop = {};                                            // replaces the run's own token
    std::function<bool(json::Value output, base::Time until)> keep = {};  // see BaseApp::Keep
};

// One step of one node instance: built, run once, and destroyed. A constructor that throws refuses the node's settings,
// and ends the run as failed. A node that may wait is derived from `Waits`, too.
class BaseApp {
public:
    explicit BaseApp(const NodeSetup& setup) : setup_(setup), settings_(setup.parameters, true) {}
    virtual ~BaseApp() = default;
    BaseApp(const BaseApp&) = delete;

    // Reads what the work needs from the server's database, and changes nothing: during an outage the step is repeated
    // later, also for a node with external effects.
    virtual void BeforeRun() {}
    // Does the node's work, on a thread of its own if the description names an effect, and without any lock.
    virtual Outcome Run() = 0;

protected:
    const engine::Settings& Settings() const { return settings_; }
    // Only for the immutable parts of the run and the instance. Other branches change the rest, so it is reached
    // through the members below, which lock the run.
    const runs::Run& Execution() const { return setup_.run; }
    const runs::Instance& Instance() const { return setup_.instance; }
    const workflows::Definition::Node& Node() const { return setup_.run.NodeOf(setup_.instance); }
    const workflows::AppData& App() const { return *Node().app; }
    runs::InstanceKey Key() const { return setup_.run.KeyOf(setup_.instance); }

    template <class Read>
    auto ReadRun(Read&& read) const {
        const std::lock_guard lock(setup_.run.mutex);
        return read(Execution());
    }
    // The values of a text's expressions, in their order and unescaped.
    std::vector<std::string> ValuesOf(const workflows::Template& text) const;
    std::vector<Found> FoundValuesOf(const workflows::Template& text) const;
    // What a setting says that names files, also where an expression gives a list of them: workspace::NamedFiles has
    // their paths. Read so, it tells what the author has written out.
    std::vector<FilledText> FileNames(std::string_view key) const;
    // The same for a setting that takes one file; without a text when it names none. Throws Error for several.
    FilledText FileName(std::string_view key) const;
    // A setting with the server's offset behind the local times that its expressions read, for nodes that need moments
    // and not texts; nothing when it has no expressions.
    std::optional<json::Value> WithOffsets(std::string_view key) const;
    // A setting in which `mark` stands for each value that its expressions don't find; nothing when it has none.
    std::optional<json::Value> WithMissingMarked(std::string_view key, std::string_view mark) const;
    void SetRunOutput(std::string output) const;
    void SetVariable(runs::LocalVariableInst variable) const;
    // Shows a value among the inputs of this step.
    void SetParameter(std::string_view key, json::Value value) const;
    // The secret by which `Runs::Answer` finds this instance, generated on first use; and the data of that answer.
    std::string Token() const;
    std::optional<std::string> Answer() const;
    bool TimedOut() const { return setup_.instance.timedOut; }
    // Stores what a step has worked out, before it goes on with what may take long. When a crash cuts it off, it runs
    // again and finds this as its instance's output, until this deadline; without one, an earlier one still holds. Only
    // for kinds that wait. False when the step must not go on, since another process may do so.
    bool Keep(json::Value output, base::Time until = {}) const {
        return !setup_.keep || setup_.keep(std::move(output), until);
    }

    // What the run was started with, read as JSON where it is an object or a list, else as text. The editor's test run
    // uses `debug_data` instead.
    json::Value TriggerData() const;
    // Tells long steps when the run is being stopped.
    std::stop_token StopToken() const;

    static Outcome Done(json::Value output = nullptr) { return {.output = std::move(output)}; }
    // Only the node that the parameter `outlet` names follows; none when it names none.
    static Outcome Follow(std::string outlet, json::Value output) {
        return {.output = std::move(output), .outlet = std::move(outlet)};
    }
    static Outcome GoTo(int node, json::Value output) { return {.output = std::move(output), .successor = node}; }
    static Outcome EndBranch(json::Value output = nullptr) {
        return {.kind = Outcome::Kind::BranchEnds, .output = std::move(output)};
    }
    static Outcome Fail(std::string error, base::Reason reason = {}, json::Value output = nullptr) {
        return {.kind = Outcome::Kind::Failed,
                .output = std::move(output),
                .error = std::move(error),
                .reason = std::move(reason)};
    }
    static Outcome Interrupted(std::string error, json::Value output = nullptr) {
        return {.kind = Outcome::Kind::Interrupted, .output = std::move(output), .error = std::move(error)};
    }
    // For constructors: rejects an invalid setting.
    [[noreturn]] void Refuse(std::string_view message, base::Reason reason = {}) const;

    void Debug(std::string_view message) const;
    void Info(std::string_view message) const;
    void Warn(std::string_view message) const;
    void Error(std::string_view message) const;

private:
    void Log(base::log::Level level, std::string_view message) const;

    const NodeSetup setup_;
    const engine::Settings settings_;
};

// The other base of a node that may wait for people, other programs or a moment:
//     class Approval final : public engine::BaseApp, engine::Waits {
// It returns `Wait`, and runs again at its deadline or when something wakes it; then it may wait on. There are two ways
// to wake it, and a node may use both:
//
// `Runs::Signal` is for a cause that has rows of its own, such as votes. They carry the node's `Key()`. Its first step
// finds none and returns `Wait(output, deadline).Writing(...)`, which inserts them. Whoever changes them calls `Signal`
// in the same transaction, and the node reads them again.
//
// `Runs::Answer` is for one text from outside, such as the data of a callback or a reply in a chat. Whoever sends it
// has the node's `Token()`. It is stored with the run, and the node finds it as its `Answer()`.
//
// What a node keeps meanwhile, it closes in a public
//     static void Cancelled(storage::Connection&, const runs::InstanceKey&, runs::CancelReason);
// which is called in the transaction in which the node is stopped, loses a race, times out or fails. After a time-out
// it runs once more, and its rows tell whether a vote was first. The description of such a kind has the effect "kept".
// One that keeps nothing says so: `static constexpr std::nullptr_t Cancelled = nullptr;`
//
// A kind with the effect "outside" may wait, too, until a deadline: after a crash, only what it does before it has one
// counts as cut off.
class Waits {
protected:
    static Outcome Wait(json::Value output = nullptr, base::Time until = {}) {
        return {.kind = Outcome::Kind::Waits, .output = std::move(output), .until = until};
    }
};

// The other base of a node that waits for several of the branches that lead to it; its description says "joins". Its
// class must have two public functions:
//     static bool MayStart(const runs::Run&, int node);
// says whether enough have arrived outside loops. It is called under the run's lock, from the first arrival on,
// whenever a branch has arrived or ended. `engine/joins.h` tells what it may need.
//     static bool WaitsForAll(const Settings&);
// says whether it starts once all branches have arrived: in a loop once in each pass, outside at the latest then. If
// not, it starts in a loop with each.
class Joins {};

// The JSON object, list or null that a text holds, else the text itself.
json::Value StrToJsonObj(std::string_view text);

}  // namespace engine
