#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "state/bundle.h"
#include "workflows/binding.h"
#include "workflows/workflows.h"

namespace workflows {

// The one way in which stored workflows change, all or nothing: the row, its version and everything that is bound to it
// in one transaction. Documents have passed VerifyWorkflow.
class WorkflowSaver {
public:
    WorkflowSaver(storage::Databases& databases, state::Bundle& state, Workflows& workflows, const NodeTypes& types)
        : databases_(databases), state_(state), workflows_(workflows), types_(types) {}

    // Before anything is saved.
    void Bind(Binding& binding) { bindings_.push_back(&binding); }

    Workflow CreateWorkflow(std::string_view language, std::string_view project, std::string_view user,
                            WorkflowData document);
    // Throws notExist, or permissionDenied for another project's workflow.
    Workflow ModifyWorkflow(std::string_view language, std::string_view project, std::string_view user,
                            WorkflowData document);
    // Switches it on or off and returns the new state.
    bool EnabledWorkflow(std::string_view project, std::string_view user, std::int64_t id);
    // The same for a caller who says which state it shall have.
    void EnabledWorkflowWithStatus(std::string_view project, std::string_view user, std::int64_t id, bool enabled);
    // Switches off the workflows whose project no longer exists.
    void DisableOrphans();
    // Leaves out ids that the project doesn't have. Versions stay as long as a run needs them.
    void DeleteWorkflow(std::string_view project, std::string_view user, const std::vector<std::int64_t>& ids);
    // Saves an old version again; returns the number that it has now.
    std::int64_t RollbackWorkflowVersion(std::string_view project, std::string_view user, std::int64_t id,
                                         std::int64_t version);

private:
    Workflow Replace(Workflow stored, WorkflowData document, std::string_view language, std::string_view user,
                     std::string_view summary);
    void Check(Change& change);
    void Switch(Change change);
    Workflow Save(Change change, std::string_view summary);
    Workflow GetOwn(std::string_view project, std::int64_t id);
    template <class Write>
    std::vector<Change> Carry(std::vector<Change> changes, Write write);

    storage::Databases& databases_;
    state::Bundle& state_;
    Workflows& workflows_;
    const NodeTypes& types_;
    std::vector<Binding*> bindings_;
};

}  // namespace workflows
