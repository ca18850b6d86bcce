#include "chat/bundle.h"

#include "chat/alerts/alert_delivery.h"
#include "chat/alerts/alert_senders.h"
#include "chat/alerts/alert_settings.h"
#include "chat/alerts/failed_runs.h"
#include "config/settings.h"
#include "runs/bundle.h"
#include "runs/live/runs.h"
#include "state/bundle.h"
#include "state/duty.h"

namespace chat {

Bundle::Bundle(storage::Databases& databases, state::Bundle& state, runs::Bundle& runs, http::Client& client,
               const config::CmdFlag& settings)
    : alertSettings(services_.Make<AlertSettings>(databases, settings)),
      alertSenders(services_.Make<AlertSenders>(client, settings.telegramApiUrl)),
      alert_delivery_(services_.Make<AlertDelivery>(databases, alertSettings, alertSenders, *state.membership)),
      state_(state),
      settings_(settings) {
    runs.live.Observe(services_.Make<FailedRuns>());
}

void Bundle::Start() {
    if (!settings_.HasSchedulingRole()) return;
    jobs_.Make<state::Duty>(*state_.locks, "SendAlerts",
                            [this](const std::stop_token& stop) { alert_delivery_.Run(stop); });
}

}  // namespace chat
