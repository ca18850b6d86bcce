/*
 * Builds the schedules, listeners and daemons, connects them with the services whose changes they
 * must follow, and starts their background jobs. The constructor only makes and binds; `Start`
 * adds the jobs that fit the roles of this process, and `Stop` ends them again. Services and jobs
 * have separate owners, because the jobs call into the services and have to go first.
 */
#include "triggers/bundle.h"

#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "config/settings.h"
#include "runs/bundle.h"
#include "scripts/bundle.h"
#include "state/bundle.h"
#include "state/duty.h"
#include "triggers/daemons/daemons.h"
#include "triggers/listeners/kafka_topics.h"
#include "triggers/listeners/listeners.h"
#include "triggers/listeners/redis_lists.h"
#include "triggers/listeners/sockets.h"
#include "triggers/listeners/syslog.h"
#include "triggers/schedules/paused_schedules.h"
#include "triggers/schedules/scheduler.h"
#include "triggers/schedules/schedules.h"
#include "triggers/workflow_sync.h"
#include "workflows/bundle.h"
#include "workflows/workflow_saver.h"

namespace triggers {

using namespace std::chrono_literals;

namespace {

// Tells the listeners that use a credential of its change.
class CredentialChanges final : public accounts::CredentialBinding {
public:
    explicit CredentialChanges(Listeners& listeners) : listeners_(listeners) {}

    // It doesn't matter which credential has changed or how: the listeners sync again after each
    // change.
    void Follow(const accounts::Credential* /*before*/, const accounts::Credential* /*after*/) override {
        listeners_.SyncAgain();
    }

private:
    Listeners& listeners_;
};

}  // namespace

Bundle::Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts,
               scripts::Bundle& scripts, workflows::Bundle& workflows, runs::Bundle& runs,
               const config::Catalogues& catalogues, const config::CmdFlag& settings)
    : schedules(services_.Make<Schedules>(databases, runs.live)),
      listeners(
          services_.Make<Listeners>(workflows.store, runs.live, ListenerProblems(*state.cache, *state.membership))),
      daemons(services_.Make<Daemons>(databases, scripts.runner, settings)),
      state_(state),
      settings_(settings) {
    // Through these bindings a saved workflow reaches all three. `Daemons`, for one, checks it,
    // writes its rows and then wakes its own loop.
    workflows.saver.Bind(schedules);
    workflows.saver.Bind(listeners);
    workflows.saver.Bind(daemons);
    accounts.dataOwners.Add(daemons);
    // Nothing else here needs this one, so no member refers to it; `services_` keeps it for as
    // long as the bundle lives.
    accounts.dataOwners.Add(services_.Make<PausedSchedules>(databases, accounts, catalogues));
    accounts.credentials.Bind(services_.Make<CredentialChanges>(listeners));
    listeners.Add("kafka-trigger", std::make_unique<KafkaTopics>(accounts.credentials));
    listeners.Add("redis-trigger", std::make_unique<RedisLists>(accounts.credentials));
    listeners.Add("rsyslog-trigger", std::make_unique<Syslog>(*state.membership));
    listeners.Add("socket", std::make_unique<Sockets>(*state.membership));
}

// With the working role alone, a process syncs listeners and, outside a cluster, runs daemons.
// With the scheduling role alone, it has only the schedules and the cleaning of their log. With
// both it does everything.
void Bundle::Start() {
    if (settings_.HasWorkingRole())
        jobs_.Make<WorkflowSync>("sync listeners", *state_.broadcast, [this] { listeners.Sync(); });
    // In a cluster nobody starts them.
    if (!settings_.IsCluster() && settings_.HasWorkingRole())
        jobs_.Make<state::Duty>(*state_.locks, "Daemons", [this](std::stop_token stop) { daemons.Run(stop); });
    if (!settings_.HasSchedulingRole()) return;
    // The scheduler is handed over before the job below exists, so that job can't call `Sync` on
    // schedules that have none.
    schedules.Start(jobs_.Make<Scheduler>());
    jobs_.Make<WorkflowSync>("sync schedules", *state_.broadcast, [this] { schedules.Sync(); });
    jobs_.Make<state::Duty>(*state_.locks, "CleanCrontabLog", 1h,
                            [this](std::stop_token stop) { schedules.CleanLog(stop); });
}

void Bundle::Stop() {
    // The jobs end before the listeners: a sync that still ran could otherwise reach them after
    // their stop.
    jobs_.Clear();
    listeners.Stop();
}

}  // namespace triggers
