/*
 * Tells people who are asked something by a run who or what began it: Find takes the run's
 * beginning and fills it up from the forms, accounts, projects, node types and workflows.
 */
#include "api/accounts/asking_runs.h"

#include "accounts/accounts.h"
#include "accounts/projects/projects.h"
#include "accounts/users.h"
#include "api/frame/caller.h"
#include "runs/run_reader.h"
#include "workflows/document/node_types.h"
#include "workflows/workflows.h"
#include "workspace/forms/form_tasks.h"

namespace api {

AskingRun AskingRuns::Find(const Caller& caller, const std::string& project, const std::string& uid) const {
    const auto run = uid.empty() ? std::nullopt : reader_.FindBeginning(project, uid);
    if (!run) return {};
    std::string begun_by = run->begunBy;
    if (begun_by.empty() && run->triggerApp == workspace::kFormTrigger) begun_by = forms_.FindSender(project, uid);
    // Somebody else may have got the name of a deleted account.
    const auto account = accounts_.users.GetUser(begun_by);
    // An account made after the run can't have begun it: a run of May and an account of June name
    // nobody. A name without an account stays.
    if (account && account->createAt > run->createAt) begun_by.clear();
    const auto& titles = types_.Traits(run->triggerApp).title;
    auto title = titles.find(caller.lang);
    // Falls back to English; a node type without that too shows its raw triggerApp.
    if (title == titles.end()) title = titles.find("en");
    return {.uid = accounts_.projects.GetProjectMemberRow(project, caller.user) ? uid : "",
            .begunBy = std::move(begun_by),
            .begunWith = !run->pUid.empty()      ? ""
                         : title == titles.end() ? run->triggerApp
                                                 : title->second,
            .begunAt = std::chrono::floor<std::chrono::seconds>(run->createAt),
            .workflowName = workflows_.GetWorkflowNameById(run->workflowId)};
}

}  // namespace api
