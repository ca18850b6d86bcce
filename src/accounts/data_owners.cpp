/*
 * Asks the owners on the list, in the order they were added, to let go of what deleted accounts,
 * projects and runs have left. Rows of DeletedUser and DeletedProject are the work still to do:
 * each goes only after the owners have finished without an Error, so a later call tries again what
 * failed. Background work logs its errors through Try, while FreeName lets them out to keep a name
 * from being given away too early.
 */
#include "accounts/data_owners.h"

#include <chrono>
#include <exception>

#include "accounts/user.h"
#include "base/log/log.h"

namespace accounts {
namespace {

// What was at work in a project when it was deleted may still write what it has done until then.
constexpr std::chrono::minutes kLastWrites{1};

// Lets the steps after it go on. Only base::Error is caught; anything else still gets out.
void Try(const char* what, const std::function<void()>& work) {
    try {
        work();
    } catch (const base::Error& error) {
        base::log::Error("{}: {} {}", what, error.what(), error.Cause());
    }
}

bool IsTaken(storage::Databases& databases, const std::string& name) {
    return databases.Main().Read(
        [&](storage::Connection& connection) { return connection.Count<User>("where name=?", name) > 0; });
}

bool IsDeleted(storage::Databases& databases, const std::string& name) {
    return databases.Main().Read(
        [&](storage::Connection& connection) { return connection.Count<DeletedUser>("where name=?", name) > 0; });
}

}  // namespace

void OnEach(storage::Databases& databases, const std::function<void(storage::Database&)>& work) {
    std::exception_ptr failure;
    for (storage::Database* database : databases.All()) try {
            work(*database);
        } catch (const base::Error&) {
            failure = std::current_exception();
        }
    if (failure) std::rethrow_exception(failure);
}

// The order counts: left-over work ends first, then what others rely on changes hands, and only
// then are accounts forgotten.
void DataOwners::Follow() {
    for (DataOwner* owner : owners_)
        Try("What works for deleted projects or former members can't be stopped", [&] { owner->StopLeftWork(); });
    Try("What people have left behind can't be passed on", [&] { PassOn(); });
    Retry();
}

// It looks at all workflows, and mostly changes none: people who save theirs must not wait.
void DataOwners::PassOn() {
    databases_.Main().Write(
        [&](storage::Connection& connection) {
            for (DataOwner* owner : owners_) owner->PassOn(connection);
        },
        storage::Isolation::ReadCommitted);
}

void DataOwners::Retry() {
    Try("The deleted accounts can't be read", [&] {
        const auto names = databases_.Main().Read([](storage::Connection& connection) {
            return connection.List<std::string>("select name from deleted_user order by id");
        });
        for (const std::string& name : names)
            Try("Not all of a deleted account is gone, trying again", [&] {
                // The names were read without a lock, so somebody may have taken this one since;
                // under the lock the check holds until ForgetUser is done.
                const state::LockHandle held = LockName(name);
                if (!IsTaken(databases_, name)) ForgetUser(name);
            });
    });
}

state::LockHandle DataOwners::LockName(const std::string& name) { return locks_.WaitForLock("account#" + name); }

state::LockHandle DataOwners::FreeName(const std::string& name) {
    state::LockHandle held = LockName(name);
    // The data under a taken name are those of a living account. The lock is returned all the
    // same, and the caller has to turn the duplicate down.
    if (IsTaken(databases_, name)) return held;
    try {
        ForgetUser(name);
    } catch (const base::Error& error) {
        // A database that is away must not keep out people whose name nobody had.
        if (IsDeleted(databases_, name)) throw;
        base::log::Error("Whether somebody had the name {} before can't be seen everywhere: {}", name, error.what());
    }
    return held;
}

// Needs the lock on the name, and that no account has it. Passing on comes first, as owners then
// delete what is still under the name; if it throws, none of them is asked.
void DataOwners::ForgetUser(const std::string& name) {
    PassOn();
    std::exception_ptr failure;
    for (DataOwner* owner : owners_) try {
            owner->ForgetUser(name);
        } catch (const base::Error&) {
            failure = std::current_exception();
        }
    if (failure) std::rethrow_exception(failure);
    // Looked up first, so that a name nobody had costs no write.
    if (IsDeleted(databases_, name))
        databases_.Main().Write(
            [&](storage::Connection& connection) { connection.Delete<DeletedUser>("where name=?", name); });
}

// Operators add some themselves, and what belongs to no project has an empty uuid.
std::vector<DeletedProject> DataOwners::DeletedProjects() {
    return databases_.Main().Read([](storage::Connection& connection) {
        return connection.Select<DeletedProject>(
            "where uuid<>'' and uuid not in (select uuid from project) order by id");
    });
}

void DataOwners::ForgetHere() {
    for (const DeletedProject& project : DeletedProjects())
        for (DataOwner* owner : owners_)
            Try("Not all files of a deleted project are gone, trying again", [&] { owner->ForgetHere(project.uuid); });
}

void DataOwners::ForgetProjects(const std::stop_token& stop) {
    Try("The data of deleted projects stay for now", [&] {
        const auto projects = DeletedProjects();
        // If this throws, no project is touched, as its workflows may not have passed on yet.
        if (!projects.empty()) PassOn();
        for (const DeletedProject& project : projects)
            Try("Not all data of a deleted project are gone, trying again", [&] { ForgetProject(project, stop); });
    });
}

// Looking through a large database takes a while, so it happens once at first, and again after the last writes.
void DataOwners::ForgetProject(const DeletedProject& project, const std::stop_token& stop) {
    // A project deleted 40 seconds ago is emptied once and its id remembered, so further calls
    // return at once; after 60 seconds it is emptied again, and then its row goes.
    const bool may_write = base::Now() - project.createAt < kLastWrites;
    if (may_write && emptied_.contains(project.id)) return;
    std::exception_ptr failure;
    for (DataOwner* owner : owners_) try {
            // False ends the round here, so the owners after this one keep what a run may still
            // need; the row stays for the next call.
            if (stop.stop_requested() || !owner->ForgetProject(project.uuid, stop)) return;
        } catch (const base::Error&) {
            failure = std::current_exception();
        }
    if (failure) std::rethrow_exception(failure);
    // A stop may have cut the last owner short, so the project doesn't count as emptied.
    if (stop.stop_requested()) return;
    if (may_write) {
        emptied_.insert(project.id);
        return;
    }
    databases_.Main().Write(
        [&](storage::Connection& connection) { connection.Delete<DeletedProject>("where id=?", project.id); });
    emptied_.erase(project.id);
}

void DataOwners::ForgetElsewhere(const std::string& project, std::span<const OldRun> runs) {
    for (DataOwner* owner : owners_)
        Try("Not all that old runs have left can be removed", [&] { owner->ForgetElsewhere(project, runs); });
}

void DataOwners::ForgetRest(const std::stop_token& stop) {
    for (DataOwner* owner : owners_)
        Try("Not all that old runs have left is gone, trying again", [&] { owner->ForgetRest(stop); });
}

// No Try here: an Error has to reach the caller's transaction, so that the runs aren't deleted
// without what belongs to them.
void DataOwners::ForgetRuns(storage::Connection& connection, std::span<const storage::Bound> uids) {
    for (DataOwner* owner : owners_) owner->ForgetRuns(connection, uids);
}

}  // namespace accounts
