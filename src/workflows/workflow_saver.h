#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "accounts/data_owners.h"
#include "state/bundle.h"
#include "state/locks.h"
#include "workflows/binding.h"
#include "workflows/workflows.h"

namespace workflows {

// What a person sees of a workflow while changing it. If another version is stored by now, or the workflow was switched
// on or off, the change throws base::kChanged. What is left out doesn't matter to the caller.
struct Seen {
    std::optional<std::int64_t> version;
    std::optional<std::string> digest;  // of that version, since a restored database gives the same numbers again
    std::optional<bool> enabled;
};

// The one way in which stored workflows change, all or nothing: the row, its version and everything that is bound to it
// in one transaction. Documents have passed VerifyWorkflow.
class WorkflowSaver final : public accounts::DataOwner {
public:
    WorkflowSaver(storage::Databases& databases, state::Bundle& state, Workflows& workflows, const NodeTypes& types)
        : databases_(databases), state_(state), workflows_(workflows), types_(types) {}

    // Before anything is saved.
    void Bind(Binding& binding) { bindings_.push_back(&binding); }

    Workflow CreateWorkflow(std::string_view language, std::string_view project, std::string_view user,
                            WorkflowData document);
    // Throws notExist, or permissionDenied for another project's workflow. With the version from which the document
    // comes, it leaves the workflow on or off as it is.
    Workflow ModifyWorkflow(std::string_view language, std::string_view project, std::string_view user,
                            const WorkflowData& document, const Seen& seen = {});
    // Switches it on or off and returns the new state.
    bool EnabledWorkflow(std::string_view project, std::string_view user, std::int64_t id);
    // The same for a caller who says which state it shall have.
    void EnabledWorkflowWithStatus(std::string_view project, std::string_view user, std::int64_t id, bool enabled,
                                   const Seen& seen = {});
    // Switches off the workflows whose project no longer exists.
    void DisableOrphans();
    // Earlier versions registered the first of two starts of one kind. Where they have stored such a workflow, that
    // start becomes the live one, so that the workflow goes on as before. Does something only once. The versions stored
    // until then change in the same way when somebody goes back to them.
    void KeepEarlierStarts();
    // Leaves out ids that the project doesn't have. Versions stay as long as a run needs them.
    void DeleteWorkflow(std::string_view project, std::string_view user, const std::vector<std::int64_t>& ids);
    // Those of a deleted project.
    void DeleteAllOf(const std::string& project, const std::stop_token& stop);
    // Saves an old version again; returns the number that it has now.
    std::int64_t RollbackWorkflowVersion(std::string_view project, std::string_view user, std::int64_t id,
                                         std::int64_t version, const Seen& seen = {});

    // Those of people who aren't in the project any more. Whoever is disabled may come back, and keeps them.
    void PassOn(storage::Connection& connection) override;

private:
    void Prepare(Change& change);
    void Check(Change& change);
    Workflow GetOwn(std::string_view project, std::int64_t id);
    // Prepared, like all changes that `Begin` gets.
    Change Replacement(Workflow stored, WorkflowData document, std::string_view language, std::string_view user,
                       const Seen& seen = {});
    template <class PrepareChange>
    std::pair<state::LockHandle, Change> Begin(PrepareChange prepare);
    std::pair<state::LockHandle, Change> BeginSwitch(std::string_view project, std::string_view user, std::int64_t id,
                                                     const Seen& seen = {});
    Workflow Save(state::LockHandle held, Change change, std::string_view summary);
    template <class Write>
    std::vector<Change> Carry(state::LockHandle held, std::vector<Change> changes, Write write);

    storage::Databases& databases_;
    state::Bundle& state_;
    Workflows& workflows_;
    const NodeTypes& types_;
    std::vector<Binding*> bindings_;
};

}  // namespace workflows
