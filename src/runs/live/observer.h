#pragma once

#include <exception>
#include <string>
#include <vector>

#include "runs/live/run.h"
#include "runs/live/run_log.h"
#include "runs/records/run_signal.h"

namespace runs {

// The cancellation of a node instance that has begun and may be waiting.
struct Cancellation {
    InstanceKey instance;
    std::string nodeType;
    CancelReason reason;
};

// Listens to what happens to runs. Each call must return soon.
class Observer {
public:
    virtual ~Observer() = default;

    // Without a lock on the run. A crash may lose these calls.
    virtual void Accepted(Run&) {}
    virtual void NodeRan(Run&, const Instance&) {}
    virtual void Closed(Run&) {}

    // For what must follow a run's end even after a crash. Called under the run's lock once its status is final; what
    // it returns is written in the closing transaction, in the project's database.
    virtual ClosingWrite Closing(const Run&) { return {}; }
    // Inside the transaction that ends a run as failed by its rows alone, because no process can take it up.
    virtual void Abandoned(storage::Connection&, const OpenRun&, const std::string& /*reason*/) {}
    // Inside the transaction that stores the cancellation.
    virtual void Cancelled(storage::Connection&, const Cancellation&) {}
};

// Filled before anything starts.
class Observers {
public:
    void Add(Observer& observer) { all_.push_back(&observer); }
    const std::vector<Observer*>& All() const { return all_; }

    // An observer that throws stops neither the run nor the other observers.
    template <class Call>
    void Notify(const Run& run, Call&& call) const {
        for (Observer* observer : all_) {
            try {
                call(*observer);
            } catch (const std::exception& error) {
                WorkflowError(run.Uid(), "an observer failed: {}", error.what());
            }
        }
    }

private:
    std::vector<Observer*> all_;
};

}  // namespace runs
