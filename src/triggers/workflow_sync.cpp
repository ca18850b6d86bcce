/*
 * Brings the periodic poll and the broadcast together into calls of one function, made by a single
 * worker.
 */
#include "triggers/workflow_sync.h"

#include <utility>

#include "workflows/binding.h"

namespace triggers {

using namespace std::chrono_literals;

// The members that call Request are set up last, because it needs `worker_`.
WorkflowSync::WorkflowSync(const std::string& name, state::Broadcast& broadcast, std::function<void()> sync)
    : sync_(std::move(sync)),
      worker_(name, 1),
      poll_(
          name, 10s, [this](std::stop_token) { Request(); }, base::PeriodicTask::FirstRun::AtOnce),
      changes_(broadcast.Subscribe(
          workflows::kChangeChannel, [this](const std::string&) { Request(); }, [this] { Request(); })) {}

// A burst of changes causes only one sync.
void WorkflowSync::Request() {
    if (is_requested_.exchange(true)) return;
    worker_.Post([this] {
        // Cleared before the call, so that a change during sync_ asks for another one instead of
        // being lost.
        is_requested_ = false;
        sync_();
    });
}

}  // namespace triggers
