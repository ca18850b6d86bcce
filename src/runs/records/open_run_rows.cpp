/*
 * Moves open runs between waiting and being owned. InsertSignal or a due time makes a run show up
 * in ReadDue, Claim gives it to a member, and Release or DeleteOpenRun ends that. The last two
 * name the owner and fence that the caller knows, and so do nothing once the run has passed to
 * somebody else. A signal raises `signals` but not the fence, so the owner's knowledge stays valid
 * and Release compares the counts instead.
 */
#include "runs/records/open_run_rows.h"

#include "base/steady_clock.h"
#include "storage/database.h"

namespace runs {
namespace {

std::int64_t Milliseconds(auto time) {
    return std::chrono::floor<std::chrono::milliseconds>(time).time_since_epoch().count();
}

}  // namespace

// Setting the fence to itself changes no value but locks the row until the transaction ends. The
// result relies on a count of the rows matched, not of those altered.
bool LockOpenRun(storage::Connection& connection, const std::string& uid) {
    return connection.Update<OpenRun>("fence=fence where uid=?", uid) > 0;
}

bool LockOwned(storage::Connection& connection, const std::string& uid, std::int64_t owner) {
    return connection.Update<OpenRun>("fence=fence where uid=? and owner=?", uid, owner) > 0;
}

std::optional<OpenRun> InsertSignal(storage::Connection& connection, RunSignal signal) {
    // Comes before the read because it locks the row: of two senders that find `signals` at 3, one
    // gets number 4 and the other 5.
    if (connection.Update<OpenRun>("signals=signals+1, due=?, needs_slot=? where uid=? and project=?", OpenRun::kAtOnce,
                                   false, signal.uid, signal.project) == 0)
        return std::nullopt;
    std::optional<OpenRun> open = connection.Find<OpenRun>("where uid=?", signal.uid);
    // The id it may have from where it waited with number 0 isn't taken along.
    signal.id = 0;
    signal.number = open.value().signals;
    connection.Insert(signal);
    return open;
}

std::vector<RunSignal> ReadSignals(storage::Connection& connection, const std::string& uid) {
    return connection.Select<RunSignal>("where uid=? and number>0 order by number", uid);
}

std::int64_t CountOtherRuns(storage::Connection& connection, std::int64_t workflow_id, const std::string& uid) {
    const auto lock = [&] { return connection.Update<StartLock>("id=id where workflow_id=?", workflow_id) > 0; };
    if (!lock()) {
        // The workflow has no lock row yet. Inserting one holds it as well; if another transaction
        // was faster, its row is locked instead. Only then is the count current.
        try {
            StartLock row{.workflowId = workflow_id};
            connection.Insert(row);
        } catch (const storage::DuplicateKey&) {
            lock();
        }
    }
    return connection.Count<OpenRun>("where workflow_id=? and uid<>?", workflow_id, uid);
}

// A row that another transaction has locked counts as not there, so the caller gets nothing and
// can try another run. The fence is raised in the returned copy too, which can therefore serve as
// `known` later.
std::optional<OpenRun> Claim(storage::Connection& connection, const std::string& uid, std::int64_t member) {
    std::optional<OpenRun> open =
        connection.Find<OpenRun>(connection.IsSqlite() ? "where uid=?" : "where uid=? for update skip locked", uid);
    if (!open || open->owner != 0) return std::nullopt;
    open->owner = member;
    ++open->fence;
    connection.Update<OpenRun>("owner=?, fence=?, due=0, needs_slot=? where id=?", member, open->fence, false,
                               open->id);
    // Signals are deleted once applied, so those still stored are unread. With 5 sent and 2 stored
    // this gives 3, and ReadSignals returns numbers 4 and 5. The row itself keeps 5.
    if (open->signals > 0) open->signals -= connection.Count<RunSignal>("where uid=? and number>0", uid);
    return open;
}

// If `known` has 5 signals applied and a sixth came meanwhile, the counts differ and the run is
// due at once instead of at `due`.
void Release(storage::Connection& connection, const OpenRun& known, std::int64_t due) {
    // One with an unread signal has work at once.
    connection.Update<OpenRun>(
        "owner=0, fence=fence+1, due=case when signals=? then ? else ? end where uid=? and owner=? and fence=?",
        known.signals, due, OpenRun::kAtOnce, known.uid, known.owner, known.fence);
}

std::int64_t FreeRunsOf(storage::Connection& connection, std::int64_t member, bool has_vanished) {
    // The raised fence shuts out a member that comes back: what it still knows of these runs
    // matches no row.
    return connection.Update<OpenRun>("owner=0, fence=fence+1, due=?, frees=frees+? where owner=?", OpenRun::kAtOnce,
                                      has_vanished ? 1 : 0, member);
}

// A count of 0 proves that there are no signals to delete. Otherwise the row goes first, and only
// if it was still the caller's do its signals follow, read or not.
bool DeleteOpenRun(storage::Connection& connection, const OpenRun& known) {
    // Most runs never got a signal, and end with this one statement.
    if (connection.Delete<OpenRun>("where uid=? and owner=? and fence=? and signals=0", known.uid, known.owner,
                                   known.fence) > 0)
        return true;
    if (connection.Delete<OpenRun>("where uid=? and owner=? and fence=?", known.uid, known.owner, known.fence) == 0)
        return false;
    connection.Delete<RunSignal>("where uid=?", known.uid);
    return true;
}

// One step through the index for each owner, however many runs there are.
std::vector<std::int64_t> ReadOwners(storage::Connection& connection) {
    std::vector<std::int64_t> owners;
    while (const auto next = connection.Value<std::int64_t>("select min(owner) from open_run where owner>?",
                                                            owners.empty() ? 0 : owners.back()))
        owners.push_back(*next);
    return owners;
}

// Steady time plus `ahead` is the time on the machine's clock. With the clock at 10,000,000 and
// steady time at 4,000,000, `ahead` is 6,000,000, and a wait until steady 4,060,000 is due at
// 10,060,000. A row that says 13,660,000 is lowered to that. Differences of up to a second are
// left alone, and so are runs without a wait from this boot, as `min` is null for them.
void CorrectDueTimes(storage::Connection& connection) {
    constexpr std::int64_t kTolerance = 1000;
    const base::Time now = base::Now();
    const std::int64_t ahead = Milliseconds(now - base::SteadyNow().time_since_epoch());
    const std::string& boot = base::BootId();
    const std::string due =
        "(select min(steady)+? from delay_appinst_queue where execution_uid=open_run.uid and boot=?)";
    connection.Update<OpenRun>("due=" + due + " where owner=0 and due>? and due>" + due, ahead, boot, Milliseconds(now),
                               ahead + kTolerance, boot);
    // Whoever loads one of these limits its waits.
    connection.Update<OpenRun>(
        "due=? where owner=0 and due>? and exists (select 1 from delay_appinst_queue "
        "where execution_uid=open_run.uid and boot<>? and create_at>?)",
        OpenRun::kAtOnce, Milliseconds(now), boot, now);
}

// The range begins at 1 to leave out 0, the runs that only a signal can wake.
std::vector<OpenRun> ReadDue(storage::Connection& connection, base::Time moment, bool needs_slot, int limit) {
    return connection.Select<OpenRun>("where owner=0 and needs_slot=? and due between 1 and ? order by due, id limit ?",
                                      needs_slot, Milliseconds(moment), limit);
}

std::vector<OpenRun> ReadDueOfEachProject(storage::Connection& connection, base::Time moment) {
    return connection.Select<OpenRun>(
        "where id in (select min(id) from open_run where owner=0 and needs_slot=? and due between 1 and ? "
        "group by project)",
        true, Milliseconds(moment));
}

}  // namespace runs
