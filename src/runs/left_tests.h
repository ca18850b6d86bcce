#pragma once

#include <string>

#include "accounts/data_owners.h"

namespace accounts {
class Projects;
}

namespace runs {

class OwnedRuns;
class Runs;

// Stops the tests of people who may not write in the project any more. A stored workflow goes on then, for others rely
// on it; on a test nobody does.
class LeftTests final : public accounts::DataOwner {
public:
    LeftTests(storage::Databases& databases, accounts::Projects& projects, Runs& runs, OwnedRuns& owned)
        : databases_(databases), projects_(projects), runs_(runs), owned_(owned) {}

    // Those on "standard", also in other processes and while they wait in none.
    void StopLeftWork() override;
    // Each process calls this for its own every few seconds: "fast" runs have no rows, and not everybody who shuts
    // somebody out says so.
    void StopHere();

private:
    void StopUnlessWriter(const std::string& user, const std::string& project, const std::string& uid);

    storage::Databases& databases_;
    accounts::Projects& projects_;
    Runs& runs_;
    OwnedRuns& owned_;
};

}  // namespace runs
