#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

namespace state {

// The handle of a held named lock. The lock is released when the last copy is destroyed, and not before: it has no
// timeout.
class IDistributedLock {
public:
    virtual ~IDistributedLock() = default;
    // Requested when this process may lose the lock to another one: the holder must end its work.
    virtual std::stop_token StopToken() const { return {}; }
};
using LockHandle = std::shared_ptr<const IDistributedLock>;

// Named locks that are exclusive across the installation, and not reentrant. This object must outlive the handles.
class Locks {
public:
    virtual ~Locks() = default;

    // For work that can be skipped this time. Null when somebody holds the lock, or the database is unreachable.
    virtual LockHandle TryLock(const std::string& name) = 0;
    // Waits for the lock without holding a thread: `begin` is called, on any thread, as soon as the lock is free and
    // all earlier waiters have had it, and never once `stop` is requested. `begin` must not block.
    virtual void Lock(const std::string& name, std::stop_token stop, std::function<void(LockHandle)> begin) = 0;
    // The member that holds the name now.
    virtual std::optional<std::int64_t> HolderOf(const std::string& name) = 0;

    // `Lock` for short work on a thread that may block. Null once `stop` is requested.
    LockHandle WaitForLock(const std::string& name, std::stop_token stop = {});
    // The same for a caller who waits for an answer. Never null: throws storage::Unavailable as soon as the database is
    // unreachable, and when the lock isn't acquired within a minute.
    LockHandle LockOrThrow(const std::string& name);
};

// For a process that is the only member.
std::unique_ptr<Locks> MemoryLocks(std::int64_t member = 1);

}  // namespace state
