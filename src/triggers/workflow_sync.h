#pragma once

#include <atomic>
#include <functional>
#include <string>

#include "base/workers.h"
#include "state/broadcast.h"

namespace triggers {

// Calls `sync` at the start and whenever any process has changed a workflow, and every 10 s in case that the broadcast
// is lost.
class WorkflowSync {
public:
    WorkflowSync(const std::string& name, state::Broadcast& broadcast, std::function<void()> sync);

private:
    void Request();

    const std::function<void()> sync_;
    std::atomic<bool> is_requested_ = false;
    base::Workers worker_;
    base::PeriodicTask poll_;
    state::Subscription changes_;
};

}  // namespace triggers
