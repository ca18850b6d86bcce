#pragma once

#include <sys/eventfd.h>

#include <stop_token>

#include "base/files/file.h"

namespace scripts {

// Lets a thread that polls descriptors also wake on stop tokens: that of a run, and that of the whole server.
class StopEvent {
public:
    StopEvent(const std::stop_token& stop, const std::stop_token& end)
        : event_(::eventfd(0, EFD_CLOEXEC)), stop_(stop, Ring{event_.Number()}), end_(end, Ring{event_.Number()}) {}

    int Number() const { return event_.Number(); }

private:
    struct Ring {
        int event;
        void operator()() const { ::eventfd_write(event, 1); }
    };

    const base::File event_;
    const std::stop_callback<Ring> stop_;
    const std::stop_callback<Ring> end_;
};

}  // namespace scripts
