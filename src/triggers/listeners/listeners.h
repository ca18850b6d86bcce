#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "triggers/listeners/listener.h"
#include "triggers/listeners/listener_problems.h"
#include "triggers/listeners/transport.h"
#include "workflows/binding.h"
#include "workflows/workflows.h"

namespace triggers {

// The listeners of this process: one for each live workflow whose start node is of a kind that listens. Every working
// process has its own; the source shares its messages among them, or each has its own port.
class Listeners final : public workflows::Binding {
public:
    Listeners(workflows::Workflows& workflows, runs::Runs& runs, ListenerProblems problems)
        : workflows_(workflows), runs_(runs), problems_(problems) {}

    // Before `Sync` is called.
    void Add(std::string kind, std::unique_ptr<Transport> transport) {
        transports_.emplace(std::move(kind), std::move(transport));
    }

    // Makes the listeners follow the stored workflows: starts those that are missing and stops those whose workflow has
    // changed or is off. Without a first call a process has none.
    void Sync();
    // The same after a change that may concern them, if this process has listeners.
    void SyncAgain();
    void Stop();

    void Prepare(workflows::Change& change) override;
    void Write(storage::Connection& connection, const workflows::Change& change) override;
    void Follow(const workflows::Change& change) override;

private:
    // What a listener is started for. It is replaced when any of it changes.
    struct Source {
        std::string md5;         // of the workflow
        std::string credential;  // as stored
        bool operator==(const Source&) const = default;
    };
    struct Wanted {
        Source source;
        Target target;
    };
    struct Running {
        Source source;
        std::unique_ptr<Listener> listener;
    };

    Wanted WantedFor(const workflows::Workflow& workflow) const;
    void FollowRows(std::map<std::int64_t, Wanted> wanted);
    Transport* Find(const std::string& kind) const;

    workflows::Workflows& workflows_;
    runs::Runs& runs_;
    ListenerProblems problems_;
    std::map<std::string, std::unique_ptr<Transport>> transports_;
    std::mutex mutex_;  // guards what follows
    bool is_active_ = false;
    std::map<std::int64_t, Running> running_;          // by workflow
    std::vector<std::unique_ptr<Listener>> stopping_;  // those that were still busy
};

}  // namespace triggers
