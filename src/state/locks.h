#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

namespace state {

// A named lock that is held. It is given back when its last copy dies, and not before: however long its holder works,
// nobody works beside him.
class IDistributedLock {
public:
    virtual ~IDistributedLock() = default;
    // Requested when this process may lose the lock to another one: the holder must end its work.
    virtual std::stop_token StopToken() const { return {}; }
};
using LockHandle = std::shared_ptr<const IDistributedLock>;

// Named locks that exclude everybody else in the installation, their holder too. They outlive what is held.
class Locks {
public:
    virtual ~Locks() = default;

    // For work that can be left out this time. Null when somebody holds the name, or the database is away.
    virtual LockHandle TryLock(const std::string& name) = 0;
    // For work that must wait its turn, which holds no thread: `begin` is called as soon as the name is free and
    // all who came before have had it, on any thread, and never once `stop` is requested. It only hands work on.
    virtual void Lock(const std::string& name, std::stop_token stop, std::function<void(LockHandle)> begin) = 0;
    // The member that holds the name now.
    virtual std::optional<std::int64_t> HolderOf(const std::string& name) = 0;

    // `Lock` for short work on a thread that may block. Null once `stop` is requested.
    LockHandle WaitForLock(const std::string& name, std::stop_token stop = {});
    // The same for a caller who waits for an answer. Never null: throws storage::Unavailable as soon as the database is
    // away, and when the turn hasn't come within a minute.
    LockHandle LockOrThrow(const std::string& name);
};

// For a process that is the only member.
std::unique_ptr<Locks> MemoryLocks(std::int64_t member = 1);

}  // namespace state
