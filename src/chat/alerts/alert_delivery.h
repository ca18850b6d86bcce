#pragma once

#include "chat/alerts/pending_alert.h"
#include "chat/delivery/delivery.h"

namespace chat {

class AlertSenders;
class AlertSettings;
class AlertWords;

// Sends the pending alerts to the channels that their projects use by then.
class AlertDelivery {
public:
    AlertDelivery(storage::Databases& databases, AlertSettings& settings, AlertSenders& senders,
                  const AlertWords& words, state::Membership& membership);

    void Run(const std::stop_token& stop) { delivery_.Run(stop); }

private:
    Delivery<PendingAlert>::Sending Prepare(const PendingAlert& alert);

    AlertSettings& settings_;
    AlertSenders& senders_;
    const AlertWords& words_;
    Delivery<PendingAlert> delivery_;
};

}  // namespace chat
