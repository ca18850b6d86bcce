#include "triggers/bundle.h"

#include "config/settings.h"
#include "runs/bundle.h"
#include "state/bundle.h"
#include "state/duty.h"
#include "triggers/scheduler.h"
#include "triggers/schedules.h"
#include "workflows/bundle.h"
#include "workflows/workflow_saver.h"

namespace triggers {

using namespace std::chrono_literals;

Bundle::Bundle(storage::Databases& databases, state::Bundle& state, workflows::Bundle& workflows, runs::Bundle& runs,
               const config::CmdFlag& settings)
    : schedules(services_.Make<Schedules>(databases, runs.live)), state_(state), settings_(settings) {
    workflows.saver.Bind(schedules);
}

void Bundle::Start() {
    if (!settings_.HasSchedulingRole()) return;
    schedules.Start(jobs_.Make<Scheduler>());
    jobs_.Make<ScheduleSync>(schedules, *state_.broadcast);
    jobs_.Make<state::Duty>(*state_.locks, "CleanCrontabLog", 1h,
                            [this](std::stop_token stop) { schedules.CleanLog(stop); });
}

}  // namespace triggers
