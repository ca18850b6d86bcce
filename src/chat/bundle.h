#pragma once

#include "base/owner.h"

namespace config {
struct CmdFlag;
}
namespace http {
class Client;
}
namespace runs {
struct Bundle;
}
namespace state {
struct Bundle;
}
namespace storage {
class Databases;
}

namespace chat {

class AlertDelivery;
class AlertSenders;
class AlertSettings;

// What the server tells people on chat platforms.
struct Bundle {
private:
    base::Owner services_;

public:
    Bundle(storage::Databases& databases, state::Bundle& state, runs::Bundle& runs, http::Client& client,
           const config::CmdFlag& settings);

    void Start();
    // Waits for running jobs.
    void Stop() { jobs_.Clear(); }

    AlertSettings& alertSettings;
    AlertSenders& alertSenders;

private:
    AlertDelivery& alert_delivery_;
    state::Bundle& state_;
    const config::CmdFlag& settings_;
    base::Owner jobs_;
};

}  // namespace chat
