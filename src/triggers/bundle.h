#pragma once

#include "base/owner.h"

namespace accounts {
struct Accounts;
}
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace runs {
struct Bundle;
}
namespace scripts {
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

class Daemons;
class Listeners;
class Schedules;

// The services that start runs and keep scripts running by themselves, between `Start` and `Stop`.
struct Bundle {
private:
    base::Owner services_;

public:
    Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts, scripts::Bundle& scripts,
           workflows::Bundle& workflows, runs::Bundle& runs, const config::Catalogues& catalogues,
           const config::CmdFlag& settings);

    void Start();
    // Waits for running jobs.
    void Stop();

    Schedules& schedules;
    Listeners& listeners;
    Daemons& daemons;

private:
    state::Bundle& state_;
    const config::CmdFlag& settings_;
    base::Owner jobs_;
};

}  // namespace triggers
