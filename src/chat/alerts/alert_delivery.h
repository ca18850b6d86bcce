#pragma once

#include <array>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>

#include "base/steady_clock.h"
#include "base/workers.h"
#include "chat/alerts/alert_setting.h"
#include "chat/alerts/pending_alert.h"
#include "storage/database.h"

namespace state {
class Membership;
}

namespace chat {

class AlertSenders;
class AlertSettings;

// Sends the pending alerts, each once: it is deleted when the platform has taken or refused it. Only after a crash or a
// broken connection in between may it come again.
class AlertDelivery {
public:
    AlertDelivery(storage::Databases& databases, AlertSettings& settings, AlertSenders& senders,
                  state::Membership& membership)
        : databases_(databases), settings_(settings), senders_(senders), membership_(membership) {}

    // Sends until `stop`, for all processes of the installation: they take turns in calling it.
    void Run(const std::stop_token& stop);

private:
    // What a project has for one channel. It goes out one after the other, so that a dead platform takes one thread for
    // each of its projects, and none from the other platforms.
    struct Line {
        storage::Database* database;
        std::string project;
        std::int64_t channel;
        auto operator<=>(const Line&) const = default;
    };

    void FindLines(const std::stop_token& stop);
    void Continue(const Line& line, const std::stop_token& stop);
    bool SendNext(const Line& line, const std::stop_token& stop);
    std::optional<PendingAlert> FindNext(const Line& line);
    bool Send(const PendingAlert& alert);
    void Delete(const Line& line, const PendingAlert& alert);

    static constexpr int kMaxThreads = 32;

    storage::Databases& databases_;
    AlertSettings& settings_;
    AlertSenders& senders_;
    state::Membership& membership_;

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::set<Line> busy_;
    // What the platform couldn't take last, and until when it is left alone.
    struct Failure {
        std::int64_t alert = 0;
        base::SteadyTime pauseEnd;
    };
    std::map<Line, Failure> failures_;
    std::stop_source cancel_;  // ends the requests that are under way

    std::array<base::Workers, kChannels.size()> workers_{{{"wecom alerts", kMaxThreads},
                                                          {"dingtalk alerts", kMaxThreads},
                                                          {"feishu alerts", kMaxThreads},
                                                          {"telegram alerts", kMaxThreads}}};
};

}  // namespace chat
