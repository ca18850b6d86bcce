#pragma once

#include <memory>

#include "scripts/interpreters/job.h"

namespace scripts {

// JavaScriptCore with a fresh context for each job. Use it only in a separate process, which can be killed.
class JavaScript {
public:
    // Loads the engine. Throws Error when it isn't installed.
    JavaScript();
    ~JavaScript();

    // Consumes the current context.
    Returned Run(const Job& job);
    // Creates the next context. That takes longer than most scripts, so call it while nobody waits.
    void Renew();

private:
    Returned RunCustom(const Job& job);

    struct Engine;
    std::unique_ptr<Engine> engine_;
};

}  // namespace scripts
