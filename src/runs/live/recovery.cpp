// What Runs does after a start with the runs that the last process left open.

#include "base/log.h"
#include "runs/live/changes.h"
#include "runs/live/runs.h"
#include "runs/records/execution_rows.h"

namespace runs {
namespace {

constexpr std::chrono::milliseconds kPause{500};
constexpr int kMaxTries = 3;

}  // namespace

void Runs::Recover() {
    const auto uids = databases_.Main().Read(UidsOfOpenRuns);
    const auto last_link = databases_.Main().Read([](storage::Connection& connection) {
        return connection.Value<std::int64_t>("select max(id) from sub_execution").value_or(0);
    });
    const auto forget_lost_children = [this, last_link] { ForgetLostChildren(last_link); };
    if (uids.empty()) {
        recovered_.set_value();
        return RetryUntilDone(forget_lost_children);
    }
    RetryUntilDone([this, uids, forget_lost_children] {
        // What to do with each run is decided before anybody else can move it on.
        const std::vector<LeftOpen> left = ReadLeftOpen(uids);
        for (const LeftOpen& one : left) open_.Add(one.run);
        recovered_.set_value();
        base::log::Info("{} runs go on that the last process left open", left.size());
        for (const LeftOpen& one : left) Resume(one);
        RetryUntilDone(forget_lost_children);
    });
}

// Does the job in the background, from its beginning again as often as the database fails it.
void Runs::RetryUntilDone(std::function<void()> job) {
    background_.Later([this, job = std::move(job)] {
        try {
            job();
        } catch (const base::Error& error) {
            base::log::Error("Open runs can't be read, trying again: {} {}", error.what(), error.Cause());
            database_away_ = true;
            background_.At(base::Now() + kPause, [this, job] { RetryUntilDone(job); });
        }
    });
}

void Runs::AwaitRecovery() const {
    while (recovery_.wait_for(kPause) != std::future_status::ready)
        if (database_away_) throw base::Error(base::codes::kNotReady, std::string(storage::kUnavailable));
}

std::vector<Runs::LeftOpen> Runs::ReadLeftOpen(const std::vector<std::string>& uids) {
    std::vector<LeftOpen> left;
    std::set<std::string> open;
    for (const std::string& uid : uids) {
        const RunPtr run = ReadOpenRun(uid);
        database_away_ = false;
        if (!run || IsFinal(run->status)) continue;
        left.push_back(LookAt(run));
        open.insert(uid);
    }
    for (LeftOpen& one : left) one.endedChildren = EndedChildren(*one.run, open);
    return left;
}

Runs::LeftOpen Runs::LookAt(const RunPtr& run) {
    LeftOpen left{.run = run, .isOver = run->ledger.Open() == 0};
    for (std::size_t number = 0; number < run->ledger.Size(); ++number) {
        const Ledger::State state = run->ledger.At(number);
        if (state == Ledger::State::Queued) left.queued.push_back(number);
        if (state == Ledger::State::Running) left.cutOff.push_back(number);
        if (state == Ledger::State::Waiting) left.waiting.emplace_back(number, run->At(number).until);
    }
    return left;
}

// A run that can't be read although the database works ends as failed, and is null.
RunPtr Runs::ReadOpenRun(const std::string& uid) {
    std::string reason;
    for (int tries = 0; tries < kMaxTries; ++tries) {
        try {
            return databases_.Main().Read([&](storage::Connection& connection) {
                Execution execution = connection.Find<Execution>("where uid=?", uid).value();
                auto definition = definitions_.Get(execution.apps);
                return ReadRun(connection, std::move(execution), std::move(definition));
            });
        } catch (const std::exception& error) {
            reason = error.what();
        }
        databases_.Main().Read(LastRow);  // throws when the run is not to blame
    }
    base::log::Error("[{}] The run can't be read after the restart: {}", uid, reason);
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Update<Execution>("status=?, error=?, end_at=? where uid=?", Text(Status::Error), reason,
                                     base::TimeText(base::Now()), uid);
    });
    return nullptr;
}

void Runs::Resume(const LeftOpen& left) {
    if (left.isOver) return Close(left.run);
    // First, because a node that is about to run may look for its child.
    for (const SubExecution& link : left.endedChildren) WakeParent(link);
    for (const std::size_t number : left.queued) driver_->Post(left.run, number);
    for (const std::size_t number : left.cutOff) driver_->CutOff(left.run, number);
    for (const auto& [number, until] : left.waiting)
        if (until != base::Time{}) WakeAt(left.run, number, until);
}

// Children that ended while their parent couldn't hear of it, and those that a crash took with it.
std::vector<SubExecution> Runs::EndedChildren(const Run& parent, const std::set<std::string>& open) {
    auto links = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<SubExecution>("where p_uid=?", parent.Uid());
    });
    std::erase_if(links, [&](const SubExecution& link) { return open.contains(link.cUid); });
    for (const SubExecution& link : links) {
        if (link.cStatus == Text(Status::Done)) continue;
        databases_.Main().Write([&](storage::Connection& connection) {
            connection.Update<SubExecution>("c_status=? where id=?", Text(Status::Done), link.id);
        });
    }
    return links;
}

// A crash takes "fast" children with it, since they have no row. Their parents may have ended before.
void Runs::ForgetLostChildren(std::int64_t last_link) {
    const auto lost = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::int64_t>(
            "select id from sub_execution where id<=? and c_status<>? and not exists "
            "(select 1 from execution where uid=c_uid)",
            last_link, Text(Status::Done));
    });
    if (lost.empty()) return;
    databases_.Main().Write([&](storage::Connection& connection) {
        for (const std::int64_t id : lost)
            connection.Update<SubExecution>("c_status=? where id=?", Text(Status::Done), id);
    });
}

}  // namespace runs
