#pragma once

#include <memory>

#include "scripts/interpreters/job.h"

namespace scripts {

// JavaScriptCore with a fresh context for each job. Belongs into a process of its own, which can be killed.
class JavaScript {
public:
    // Loads the engine. Throws Error when it isn't installed.
    JavaScript();
    ~JavaScript();

    // Uses up the context.
    Returned Run(const Job& job);
    // Makes the next one, which takes longer than most scripts: better while nobody waits.
    void Renew();

private:
    struct Engine;
    std::unique_ptr<Engine> engine_;
};

}  // namespace scripts
