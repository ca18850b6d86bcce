#pragma once

#include <functional>
#include <memory>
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

    // For work that can be left out this time. Null when somebody holds the name.
    virtual LockHandle TryLock(const std::string& name) = 0;
    // For work that must wait its turn, which holds no thread: `begin` is called at once when the name is free, else
    // after all who came before, and never once `stop` is requested. It only hands work on.
    virtual void Lock(const std::string& name, std::stop_token stop, std::function<void(LockHandle)> begin) = 0;
};

std::unique_ptr<Locks> MemoryLocks();

}  // namespace state
