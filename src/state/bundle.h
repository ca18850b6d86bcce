#pragma once

#include <memory>

namespace state {

class Asks;
class Broadcast;
class Cache;
class Locks;
class Membership;
class Queues;

// What the processes of an installation share. Only the server chooses the forms; nobody else asks for the mode.
struct Bundle {
    // The forms of a process that is on its own.
    Bundle();
    ~Bundle();

    std::unique_ptr<Membership> membership;
    std::unique_ptr<Cache> cache;
    std::unique_ptr<Broadcast> broadcast;
    std::unique_ptr<Locks> locks;
    std::unique_ptr<Queues> queues;
    std::unique_ptr<Asks> asks;
};

}  // namespace state
