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
// off and stops their open runs. Then these workflows and runs go, too. It goes by what is stored, so the next call
// completes one that was interrupted.
class DeletedProjects final : public accounts::DataOwner {
public:
    // `data` is what others keep of runs.
    DeletedProjects(storage::Databases& databases, accounts::DataOwners& data, workflows::WorkflowSaver& saver,
                    Runs& runs, OwnedRuns& owned)
        : databases_(databases), data_(data), saver_(saver), runs_(runs), owned_(owned) {}

    void StopLeftWork() override;
    // False while runs are still open.
    bool ForgetProject(const std::string& project, const std::stop_token& stop) override;
    // "fast" runs have no rows, so each process calls this for its own every few seconds.
    void StopFastRuns();

private:
    bool Exists(const std::string& project);
    // Returns whether there were any.
    bool StopOpenRuns(storage::Database& database, const std::string& project);

    storage::Databases& databases_;
    accounts::DataOwners& data_;
    workflows::WorkflowSaver& saver_;
    Runs& runs_;
    OwnedRuns& owned_;
};

}  // namespace runs
