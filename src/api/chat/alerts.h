#pragma once

#include <stop_token>

#include "base/workers.h"

namespace chat {
class AlertSenders;
class AlertSettings;
}  // namespace chat

namespace api {

class Routes;

// Where a project's alerts go, and the test of it.
class AlertApi {
public:
    AlertApi(chat::AlertSettings& settings, chat::AlertSenders& senders) : settings_(settings), senders_(senders) {}
    ~AlertApi() { end_.request_stop(); }

    void Register(Routes& routes);

private:
    chat::AlertSettings& settings_;
    chat::AlertSenders& senders_;
    std::stop_source end_;
    base::Workers testers_{"alert tests", 16};  // a dead platform keeps one for 10 s
};

}  // namespace api
