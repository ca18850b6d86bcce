// What Runs does after a start with the runs that the last process left open.

#include "base/log.h"
#include "runs/changes.h"
#include "runs/execution_rows.h"
#include "runs/runs.h"

namespace runs {

void Runs::Recover() {
    const auto uids = databases_.Main().Read(UidsOfOpenRuns);
    const auto last_link = databases_.Main().Read([](storage::Connection& connection) {
        return connection.Value<std::int64_t>("select max(id) from sub_execution").value_or(0);
    });
    if (uids.empty()) {
        recovered_.set_value();
        return background_.Later([this, last_link] { ForgetLostChildren(last_link); });
    }
    background_.Later([this, uids, last_link] {
        // What to do with each run is decided before anybody else can move it on.
        std::vector<LeftOpen> left;
        for (const std::string& uid : uids)
            if (const RunPtr run = ReadOpenRun(uid)) left.push_back(LookAt(run));
        for (const LeftOpen& one : left) open_.Add(one.run);
        recovered_.set_value();
        base::log::Info("{} runs go on that the last process left open", left.size());
        for (const LeftOpen& one : left) Resume(one);
        ForgetLostChildren(last_link);
    });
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

RunPtr Runs::ReadOpenRun(const std::string& uid) try {
    return databases_.Main().Read([&](storage::Connection& connection) {
        Execution execution = connection.Find<Execution>("where uid=?", uid).value();
        auto definition = definitions_.Get(execution.apps);
        return ReadRun(connection, std::move(execution), std::move(definition));
    });
} catch (const std::exception& error) {
    base::log::Error("[{}] The run can't be read after the restart: {}", uid, error.what());
    databases_.Main().WriteLater(
        [uid, reason = std::string(error.what())](storage::Connection& connection) {
            connection.Update<Execution>("status=?, error=?, end_at=? where uid=?", Text(Status::Error), reason,
                                         base::TimeText(base::Now()), uid);
        },
        [uid](const std::exception_ptr& failure) {
            if (failure) base::log::Error("[{}] The next start will look at the run again", uid);
        });
    return nullptr;
}

void Runs::Resume(const LeftOpen& left) {
    if (left.isOver) return Close(left.run);
    // First, because a node that is about to run may look for its child.
    ResumeParent(left.run);
    for (const std::size_t number : left.queued) driver_->Post(left.run, number);
    for (const std::size_t number : left.cutOff) driver_->CutOff(left.run, number);
    for (const auto& [number, until] : left.waiting)
        if (until != base::Time{}) WakeAt(left.run, number, until);
}

// Children that ended while their parent couldn't hear of it, and those that a crash took with it.
void Runs::ResumeParent(const RunPtr& run) {
    const auto links = databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Select<SubExecution>("where p_uid=?", run->Uid()); });
    for (const SubExecution& link : links) {
        if (link.cStatus != Text(Status::Done)) {
            if (open_.Find(link.cUid)) continue;
            databases_.Main().Write([&](storage::Connection& connection) {
                connection.Update<SubExecution>("c_status=? where id=?", Text(Status::Done), link.id);
            });
        }
        WakeParent(link);
    }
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
