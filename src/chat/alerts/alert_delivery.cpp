/*
 * Sets up the delivery of pending alerts, with the channel as receiver, and turns each alert into
 * a call of the senders. Settings are looked up when an alert is prepared, not when it was made.
 */
#include "chat/alerts/alert_delivery.h"

#include "chat/alerts/alert_senders.h"
#include "chat/alerts/alert_settings.h"
#include "chat/alerts/alert_words.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

Channel ChannelOf(const PendingAlert& alert) { return static_cast<Channel>(alert.channel); }

}  // namespace

AlertDelivery::AlertDelivery(storage::Databases& databases, AlertSettings& settings, AlertSenders& senders,
                             const AlertWords& words, state::Membership& membership)
    : settings_(settings),
      senders_(senders),
      words_(words),
      delivery_(
          databases, membership,
          {.name = "alert",
           .receiver = &PendingAlert::channel,
           .column = "channel",
           // A channel that is dead for long must not fill the database, nor flood its readers when it comes back.
           .maxAge = 24h,
           .backoff = {5s, 5min},
           .platform = [](const PendingAlert& alert) { return std::string(NameOf(ChannelOf(alert))); },
           .prepare = [this](const PendingAlert& alert) { return Prepare(alert); }}) {}

Delivery<PendingAlert>::Sending AlertDelivery::Prepare(const PendingAlert& alert) {
    const AlertSetting setting = settings_.GetAlertSetting(alert.project);
    // The project doesn't use this channel now, so there is nothing to send.
    if (!setting.Uses(ChannelOf(alert))) return {};
    std::string content = alert.content;
    // The failure is JSON of a FailedRun, and its description goes after the alert's own content.
    if (!alert.failure.empty()) content += words_.Describe(json::To<FailedRun>(json::Parse(alert.failure)));
    // Captures copies, since the callable outlives this call and its locals; only this object must
    // still exist.
    return [this, alert, setting, content](const std::stop_token& stop) {
        senders_.Send(ChannelOf(alert), setting, alert.title, content, stop);
    };
}

}  // namespace chat
