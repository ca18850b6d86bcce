#pragma once

#include "base/owner.h"

namespace config {
struct CmdFlag;
}
namespace runs {
struct Bundle;
}
namespace state {
struct Bundle;
}
namespace storage {
class Databases;
}
namespace workflows {
struct Bundle;
}

namespace triggers {

class Schedules;

// The services that start runs by themselves, between `Start` and `Stop`.
struct Bundle {
private:
    base::Owner services_;

public:
    Bundle(storage::Databases& databases, state::Bundle& state, workflows::Bundle& workflows, runs::Bundle& runs,
           const config::CmdFlag& settings);

    void Start();
    // Waits for running jobs.
    void Stop() { jobs_.Clear(); }

    Schedules& schedules;

private:
    state::Bundle& state_;
    const config::CmdFlag& settings_;
    base::Owner jobs_;
};

}  // namespace triggers
