#pragma once

#include <string>

#include "accounts/data_owners.h"

namespace workflows {
class WorkflowSaver;
}

namespace runs {

class OwnedRuns;
class Runs;

// Stops the remaining activity of deleted projects, since nobody can see or stop it any more: switches their workflows
// off and stops their open runs. Their data stays. It goes by what is stored, so the next call completes one that was
// interrupted.
class DeletedProjects final : public accounts::DataOwner {
public:
    DeletedProjects(storage::Databases& databases, workflows::WorkflowSaver& saver, Runs& runs, OwnedRuns& owned)
        : databases_(databases), saver_(saver), runs_(runs), owned_(owned) {}

    void StopLeftWork() override;
    // "fast" runs have no rows, so each process calls this for its own every few seconds.
    void StopFastRuns();

private:
    bool Exists(const std::string& project);

    storage::Databases& databases_;
    workflows::WorkflowSaver& saver_;
    Runs& runs_;
    OwnedRuns& owned_;
};

}  // namespace runs
