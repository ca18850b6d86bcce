#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "state/locks.h"
#include "storage/database.h"

namespace accounts {

// A stored run that is about to be deleted.
struct OldRun {
    std::string uid;
    std::string trigger;  // the kind of node that has started it
};

// Keeps something that people, projects or runs leave behind, such as approvals. Whoever deletes one of these asks all
// owners on the list below, so a new kind of data only has to be on it.
class DataOwner {
public:
    virtual ~DataOwner() = default;

    // Ends what still works for projects that no longer exist, or for people who may not work there any more while
    // nobody relies on it.
    virtual void StopLeftWork() {}
    // Gives what others rely on, such as workflows, to those to whom the projects belong, once its people are gone. A
    // part of one transaction on the main database, so that things which need each other pass together.
    virtual void PassOn(storage::Connection& /*connection*/) {}
    // Nobody has this name now, and whoever gets it next must find nothing. May be called again.
    virtual void ForgetUser(const std::string& /*name*/) {}
    // Nobody can open this project any more: all that it has goes, but for what others rely on, which has passed on.
    // May be called again. False while something there has to end first: then later owners on the list wait, too.
    virtual bool ForgetProject(const std::string& /*project*/, const std::stop_token& /*stop*/) { return true; }
    // The same for what lies in the folder of this process alone. Each process is asked now and then.
    virtual void ForgetHere(const std::string& /*project*/) {}
    // Before these runs are deleted: what they have left elsewhere than in their project's database, such as files.
    // Called again after a crash.
    virtual void ForgetElsewhere(const std::string& /*project*/, std::span<const OldRun> /*runs*/) {}
    // A part of the transaction that deletes these runs, in their project's database.
    virtual void ForgetRuns(storage::Connection& /*connection*/, std::span<const storage::Bound> /*uids*/) {}
    // Every minute, in one process: what had to stay when its run went, and what runs have left that never had a row.
    virtual void ForgetRest(const std::stop_token& /*stop*/) {}
};

// An account that was deleted while not all owners have forgotten it.
struct DeletedUser {
    std::int64_t id = 0;
    std::string name;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(DeletedUser, (), (id, name))

// A project that was deleted while not all of its data are gone.
struct DeletedProject {
    std::int64_t id = 0;
    std::string uuid;
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(DeletedProject, (), (id, uuid, createAt))

// Does the work in each of the databases. Throws an Error of one that failed, once all others are done.
void OnEach(storage::Databases& databases, const std::function<void(storage::Database&)>& work);

class DataOwners {
public:
    DataOwners(storage::Databases& databases, state::Locks& locks) : databases_(databases), locks_(locks) {}

    // Each bundle adds its own while it is built.
    void Add(DataOwner& owner) { owners_.push_back(&owner); }

    // After accounts were deleted or disabled or have left a project, and at each start. Owners go by what is stored,
    // and what fails is logged and left to `Retry`.
    void Follow();
    // Forgets the deleted accounts that some owner couldn't forget yet.
    void Retry();
    // Removes what deleted projects have left. That may take minutes, so one process does it in the background, and the
    // next call goes on with what a former one had to leave.
    void ForgetProjects(const std::stop_token& stop);
    // Each process does this beside it.
    void ForgetHere();
    // Before somebody gets the name, who then finds nothing of a predecessor. Whoever stores the account keeps the lock
    // until then: else what is its own could be forgotten, too. Throws Error while something of a deleted account is
    // left.
    [[nodiscard]] state::LockHandle FreeName(const std::string& name);
    // An owner that fails in one of these is logged.
    void ForgetElsewhere(const std::string& project, std::span<const OldRun> runs);
    void ForgetRest(const std::stop_token& stop);
    void ForgetRuns(storage::Connection& connection, std::span<const storage::Bound> uids);

private:
    std::vector<DeletedProject> DeletedProjects();
    void PassOn();
    void ForgetUser(const std::string& name);
    void ForgetProject(const DeletedProject& project, const std::stop_token& stop);
    state::LockHandle LockName(const std::string& name);

    storage::Databases& databases_;
    state::Locks& locks_;
    std::vector<DataOwner*> owners_;
    std::set<std::int64_t> emptied_;  // deleted projects whose last writes may still come
};

}  // namespace accounts
