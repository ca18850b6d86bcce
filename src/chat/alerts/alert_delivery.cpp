#include "chat/alerts/alert_delivery.h"

#include <algorithm>

#include "base/log/log.h"
#include "base/sleep.h"
#include "chat/alerts/alert_senders.h"
#include "chat/alerts/alert_settings.h"
#include "chat/platforms/post.h"
#include "state/membership.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr auto kInterval = 1s;
// A channel that is dead for long must not fill the database, nor flood its readers when it comes back.
constexpr auto kMaxAge = 24h;
// Before an alert is tried again, by how old it is.
constexpr std::chrono::milliseconds kMinPause = 5s;
constexpr std::chrono::milliseconds kMaxPause = 5min;

}  // namespace

void AlertDelivery::Run(const std::stop_token& stop) {
    cancel_ = {};
    for (; !stop.stop_requested(); base::Sleep(kInterval, stop)) FindLines(stop);
    // Requests that are under way may still get their answer, but end before another process can take over.
    std::unique_lock lock(mutex_);
    const auto is_idle = [this] { return busy_.empty(); };
    if (changed_.wait_for(lock, membership_.Lease() / 5, is_idle)) return;
    cancel_.request_stop();
    changed_.wait(lock, is_idle);
}

void AlertDelivery::FindLines(const std::stop_token& stop) {
    constexpr std::string_view kFirstOfEach =
        "where id in (select min(id) from pending_alert group by project, channel)";
    for (storage::Database* database : databases_.All()) {
        std::vector<PendingAlert> alerts;
        try {
            alerts = database->Read(
                [&](storage::Connection& connection) { return connection.Select<PendingAlert>(kFirstOfEach); });
        } catch (const storage::Unavailable&) {
            continue;  // until the next time
        }
        for (const PendingAlert& alert : alerts) {
            const Line line{database, alert.project, alert.channel};
            {
                const std::lock_guard lock(mutex_);
                const auto failure = failures_.find(line);
                if (failure != failures_.end() && base::SteadyNow() < failure->second.pauseEnd) continue;
                if (!busy_.insert(line).second) continue;
            }
            Continue(line, stop);
        }
    }
}

// Takes a place in the queue for each alert, so that a long line doesn't hold up the others.
void AlertDelivery::Continue(const Line& line, const std::stop_token& stop) {
    workers_.at(static_cast<std::size_t>(line.channel)).Post([this, line, stop] {
        bool has_more = false;
        try {
            has_more = SendNext(line, stop);
        } catch (const storage::Unavailable&) {
            // The alert stays, and FindLines comes back to it.
        } catch (const std::exception& error) {
            base::log::Warning("Alerts of project {} must wait: {}", line.project, error.what());
        }
        if (has_more) return Continue(line, stop);
        const std::lock_guard lock(mutex_);
        busy_.erase(line);
        changed_.notify_all();
    });
}

bool AlertDelivery::SendNext(const Line& line, const std::stop_token& stop) {
    const auto alert = FindNext(line);
    if (!alert || stop.stop_requested() || !membership_.HasFreshLease()) return false;
    if (!Send(*alert)) {
        const auto pause = std::clamp<std::chrono::milliseconds>(base::Now() - alert->createAt, kMinPause, kMaxPause);
        const std::lock_guard lock(mutex_);
        failures_[line] = {alert->id, base::SteadyNow() + pause};
        return false;
    }
    Delete(line, *alert);
    return true;
}

// One that has failed lets all others go first: it may be the only one that the platform can't take.
std::optional<PendingAlert> AlertDelivery::FindNext(const Line& line) {
    std::unique_lock lock(mutex_);
    const auto failure = failures_.find(line);
    const std::int64_t last = failure == failures_.end() ? 0 : failure->second.alert;
    lock.unlock();
    auto next = line.database->Read([&](storage::Connection& connection) {
        return connection.Find<PendingAlert>("where project=? and channel=? order by id<=?, id limit 1", line.project,
                                             line.channel, last);
    });
    lock.lock();
    if (!next) failures_.erase(line);
    return next;
}

// False when the platform may take it later.
bool AlertDelivery::Send(const PendingAlert& alert) {
    const auto channel = static_cast<Channel>(alert.channel);
    if (alert.createAt < base::Now() - kMaxAge) {
        base::log::Warning("An alert of project {} to {} is too old to be sent", alert.project, NameOf(channel));
        return true;
    }
    const AlertSetting setting = settings_.GetAlertSetting(alert.project);
    if (!setting.Uses(channel)) return true;
    try {
        senders_.Send(channel, setting, alert.title, alert.content, cancel_.get_token());
    } catch (const base::Error& error) {
        if (cancel_.stop_requested()) throw;
        const std::string_view name = NameOf(channel);
        if (!IsFinal(error)) {
            base::log::Warning("An alert of project {} to {} must wait: {}", alert.project, name, error.what());
            return false;
        }
        base::log::Error("An alert of project {} to {} is lost: {}", alert.project, name, error.what());
    }
    return true;
}

// Tries on through an outage: an alert that stays would be sent again.
void AlertDelivery::Delete(const Line& line, const PendingAlert& alert) {
    for (;; base::Sleep(kInterval, cancel_.get_token())) {
        try {
            line.database->Write(
                [&](storage::Connection& connection) { connection.Delete<PendingAlert>("where id=?", alert.id); });
            return;
        } catch (const storage::Unavailable&) {
            if (cancel_.stop_requested()) throw;
        }
    }
}

}  // namespace chat
