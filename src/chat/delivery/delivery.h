#pragma once

#include <fmt/format.h>

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/backoff.h"
#include "base/log/log.h"
#include "base/sleep.h"
#include "base/steady_clock.h"
#include "base/workers.h"
#include "chat/platforms/post.h"
#include "state/membership.h"
#include "storage/database.h"

namespace chat {

// Sends messages that wait as rows of a table, each once: a row is deleted when the platform has taken or refused its
// message. Only after a crash or a broken connection in between may it come again. What is Unconfirmed does so once, at
// the row's `repeatAt`.
template <json::Record Row>
class Delivery {
public:
    using Sending = std::function<void(const std::stop_token&)>;

    // What the messages of one table have of their own.
    struct Kind {
        std::string_view name;  // in the log: "alert"
        // To whom a message goes within its project: the member, and its column.
        std::int64_t Row::*receiver;
        std::string_view column;
        std::chrono::milliseconds maxAge;  // older ones aren't sent any more
        base::Backoff backoff;             // by the age of the message that a platform couldn't take
        std::function<std::string(const Row&)> platform;
        // Reads all that it takes to send one; empty when nobody is to get it any more.
        std::function<Sending(const Row&)> prepare;
    };

    Delivery(storage::Databases& databases, state::Membership& membership, Kind kind)
        : databases_(databases), membership_(membership), kind_(std::move(kind)) {}

    // Sends until `stop`, for all processes of the installation: they take turns in calling it.
    void Run(const std::stop_token& stop) {
        cancel_ = {};
        for (; !stop.stop_requested(); base::Sleep(kInterval, stop))
            for (storage::Database* const database : databases_.All()) FindLines(*database, stop);
        // Requests that are under way may still get their answer, but end before another process can take over.
        std::unique_lock lock(mutex_);
        const auto is_idle = [this] { return busy_.empty(); };
        if (changed_.wait_for(lock, membership_.Lease() / 5, is_idle)) return;
        cancel_.request_stop();
        changed_.wait(lock, is_idle);
    }

private:
    // What a project has for one receiver. It goes out one after the other, so that a dead platform takes one thread
    // for each of them, and none from the other platforms.
    struct Line {
        storage::Database* database;
        std::string project;
        std::int64_t receiver;
        auto operator<=>(const Line&) const = default;
    };
    void FindLines(storage::Database& database, const std::stop_token& stop) try {
        const std::vector<Row> first_of_each = database.Read([&](storage::Connection& connection) {
            return connection.Select<Row>(fmt::format("where id in (select min(id) from {} group by project, {})",
                                                      storage::TableOf<Row>().name, kind_.column));
        });
        for (const Row& row : first_of_each) {
            const Line line{&database, row.project, row.*kind_.receiver};
            base::Workers& workers = WorkersOf(kind_.platform(row));
            if (Begin(line)) Continue(line, workers, stop);
        }
    } catch (const storage::Unavailable&) {
        // until the next time
    } catch (const std::exception& error) {
        base::log::Warning("The {}s must wait: {}", kind_.name, error.what());
    }

    // False while the line is at work or its platform is left alone.
    bool Begin(const Line& line) {
        const std::lock_guard lock(mutex_);
        const auto pause = pause_ends_.find(line);
        if (pause != pause_ends_.end() && base::SteadyNow() < pause->second) return false;
        return busy_.insert(line).second;
    }

    base::Workers& WorkersOf(const std::string& platform) {
        return workers_.try_emplace(platform, fmt::format("{} {}s", platform, kind_.name), kMaxThreads).first->second;
    }

    // Takes a place in the queue for each message, so that a long line doesn't hold up the others.
    void Continue(const Line& line, base::Workers& workers, const std::stop_token& stop) {
        workers.Post([this, line, &workers, stop] {
            bool has_more = false;
            try {
                has_more = SendNext(line, stop);
            } catch (const storage::Unavailable&) {
                // The message stays, and FindLines comes back to it.
            } catch (const std::exception& error) {
                base::log::Warning("The {}s of project {} must wait: {}", kind_.name, line.project, error.what());
            }
            if (has_more) return Continue(line, workers, stop);
            const std::lock_guard lock(mutex_);
            busy_.erase(line);
            changed_.notify_all();
        });
    }

    // Whether the next one can follow at once.
    bool SendNext(const Line& line, const std::stop_token& stop) {
        const std::optional<Row> row = FindNext(line);
        if (!row) return false;
        if (!IsOut(line, *row) && !Send(line, *row, stop)) return false;
        Delete(line, *row);
        return true;
    }

    // Whether it has come to its end. False when it must wait.
    bool Send(const Line& line, const Row& row, const std::stop_token& stop) {
        Sending send;
        try {
            send = Prepare(row);
            // Another process may have sent it while this one was frozen.
            if (stop.stop_requested() || !membership_.HasFreshLease()) return false;
            if (send && row.repeatAt != base::Time()) SendAgain([&] { send(cancel_.get_token()); });
            else if (send) send(cancel_.get_token());
        } catch (const Unconfirmed& error) {
            base::log::Warning("{} is sent once more: {}", NameOf(row), error.what());
            Store(line, [&](storage::Connection& connection) {
                connection.Update<Row>("repeat_at=? where id=?", RepeatTimeAfter(error), row.id);
            });
            return false;
        } catch (const std::exception& error) {
            // An outage of the database says nothing about the platform.
            const bool is_outage = !send && dynamic_cast<const storage::Unavailable*>(&error);
            if (is_outage || cancel_.stop_requested() || MustWait(line, row, error)) return false;
        }
        const std::lock_guard lock(mutex_);
        out_.emplace(line.database, row.id);
        return true;
    }

    bool IsOut(const Line& line, const Row& row) {
        const std::lock_guard lock(mutex_);
        return out_.contains({line.database, row.id});
    }

    std::optional<Row> FindNext(const Line& line) {
        auto next = line.database->Read([&](storage::Connection& connection) {
            return connection.Find<Row>(
                fmt::format(
                    "where project=? and {}=? and (repeat_at is null or repeat_at<=?) order by place, id limit 1",
                    kind_.column),
                line.project, line.receiver, base::Now());
        });
        const std::lock_guard lock(mutex_);
        if (!next) pause_ends_.erase(line);
        return next;
    }

    Sending Prepare(const Row& row) {
        if (row.createAt >= base::Now() - kind_.maxAge) return kind_.prepare(row);
        base::log::Warning("{} is too old to be sent", NameOf(row));
        return {};
    }

    // False when the platform would never take it.
    bool MustWait(const Line& line, const Row& row, const std::exception& error) {
        const auto* const known = dynamic_cast<const base::Error*>(&error);
        if (known && IsFinal(*known)) {
            base::log::Error("{} is lost: {}", NameOf(row), error.what());
            return false;
        }
        base::log::Warning("{} must wait: {}", NameOf(row), error.what());
        const auto* const refusal = dynamic_cast<const Refusal*>(&error);
        const bool comes_too_fast = refusal && refusal->IsBusy() && refusal->Status() < 500;
        std::chrono::milliseconds pause = kind_.backoff.ForAge(base::Now() - row.createAt);
        if (comes_too_fast && refusal->Pause().count() > 0) pause = refusal->Pause();
        if (comes_too_fast) pause = std::min(pause, kMaxBusyPause);
        {
            const std::lock_guard lock(mutex_);
            pause_ends_[line] = base::SteadyNow() + pause;
        }
        if (!comes_too_fast) LetOthersPass(line, row);
        return true;
    }

    // It may be the only one that the platform can't take.
    static void LetOthersPass(const Line& line, const Row& row) {
        line.database->Write([&](storage::Connection& connection) {
            connection.Update<Row>("place=? where id=?", row.place + kBehindOthers, row.id);
        });
    }

    std::string NameOf(const Row& row) const {
        return fmt::format("The {} {} of project {} ({})", kind_.name, row.id, row.project, kind_.platform(row));
    }

    void Delete(const Line& line, const Row& row) {
        Store(line, [&](storage::Connection& connection) { connection.Delete<Row>("where id=?", row.id); });
        const std::lock_guard lock(mutex_);
        out_.erase({line.database, row.id});
    }

    // Tries on through an outage: a message that stays would be sent again.
    void Store(const Line& line, const std::function<void(storage::Connection&)>& change) {
        for (;; base::Sleep(kInterval, cancel_.get_token())) {
            try {
                return line.database->Write(change);
            } catch (const storage::Unavailable&) {
                if (cancel_.stop_requested()) throw;
            }
        }
    }

    static constexpr std::chrono::seconds kInterval{1};
    static constexpr int kMaxThreads = 32;  // for each platform
    static constexpr std::chrono::milliseconds kMaxBusyPause{60'000};
    static constexpr std::int64_t kBehindOthers = 10;  // more than the places that new messages have

    storage::Databases& databases_;
    state::Membership& membership_;
    const Kind kind_;

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::set<Line> busy_;
    std::map<Line, base::SteadyTime> pause_ends_;  // until when its platform is left alone
    // Messages that have left, while their rows are still there. An outage may outlast this process's turn.
    std::set<std::pair<storage::Database*, std::int64_t>> out_;
    std::stop_source cancel_;                       // ends the requests that are under way
    std::map<std::string, base::Workers> workers_;  // by platform, once they are needed
};

}  // namespace chat
