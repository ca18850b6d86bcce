/*
 * Keeps the stored links between workflows and forms in step with each workflow's document. Check
 * verifies the form of the trigger and copies its uid into the workflow's triggerToken, while
 * Write replaces the workflow's FormWorkflowMap rows through the connection it is given. Both ask
 * TriggerOf, so they agree on which node starts the workflow.
 */
#include "workspace/forms/form_links.h"

#include <fmt/ranges.h>

#include "base/error.h"
#include "base/reason.h"
#include "engine/node.h"
#include "workflows/document/live_start.h"

namespace workspace {
namespace {

std::string FormOf(const workflows::AppData& app) { return engine::Settings(app.parameters).Trimmed("form"); }

// The form that starts the workflow; null when something else does.
const workflows::AppData* TriggerOf(const workflows::Workflow& workflow, const workflows::WorkflowData& document) {
    return workflow.triggerApp == kFormTrigger ? workflows::LiveStart(document, kFormTrigger) : nullptr;
}

std::string MembersOf(const workflows::AppData& app) {
    return fmt::format("{}", fmt::join(engine::Settings(app.parameters).Texts("members"), ";"));
}

}  // namespace

void FormLinks::Check(workflows::Change& change) {
    if (!change.after || !change.document) return;
    const workflows::AppData* const trigger = TriggerOf(*change.after, *change.document);
    if (!trigger) return;
    const std::string uid = FormOf(*trigger);
    // A document that comes from elsewhere may name a form that isn't here. It can be stored, but not go live.
    const bool exists = forms_.GetForm(change.after->project, uid).has_value();
    // An empty uid is refused even for a workflow that isn't live; an unknown one only when the
    // change is live.
    if (uid.empty() || (change.IsLive() && !exists))
        base::ThrowInternal("form is required", base::OnPages("forms.no_form"));
    if (exists) change.after->triggerToken = uid;
}

void FormLinks::Write(storage::Connection& connection, const workflows::Change& change) {
    // Only the enabled flag has changed.
    if (change.before && change.after && change.before->md5 == change.after->md5) return;
    // Old links go first, so a node that was removed or shows another form leaves no stale row.
    // When the workflow itself is deleted, this is all that happens.
    connection.Delete<FormWorkflowMap>("where workflow_id=?", change.Id());
    if (!change.after || !change.document) return;
    const workflows::AppData* const trigger = TriggerOf(*change.after, *change.document);
    for (const workflows::AppData& app : change.document->apps) {
        // The trigger is told by its address, so TriggerOf must return a pointer into this
        // document's own apps, not to a copy. A null trigger equals no app, and then only the
        // kFormTask nodes are linked.
        if (&app != trigger && app.template_ != kFormTask) continue;
        FormWorkflowMap link{.project = change.after->project,
                             .workflowId = change.Id(),
                             .name = app.name,
                             .formUid = FormOf(app),
                             .members = MembersOf(app),
                             .nodeId = app.instId,
                             .template_ = app.template_};
        connection.Insert(link);
    }
}

}  // namespace workspace
