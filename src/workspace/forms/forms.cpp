/*
 * Manages the designed forms and answers which workflows use them, all in the main database. The
 * links in form_workflow_map are only read here; FormLinks writes them when a workflow is saved.
 * DeleteForm relies on them to refuse a form that is still in use, so they have to be up to date.
 */
#include "workspace/forms/forms.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/reason.h"

namespace workspace {

// An id or uid that the caller has set is replaced, so passing in a copy of an existing form
// creates a separate one.
std::string Forms::AddForm(Form form) {
    form.uid = base::RandomHex(16);
    databases_.Main().Write([&](storage::Connection& connection) {
        form.id = 0;
        connection.Insert(form);
    });
    return form.uid;
}

bool Forms::UpdateForm(std::string_view project, std::string_view uid, std::string_view name,
                       std::string_view json_str) {
    // Project and type are part of the condition, so a uid from another project changes nothing
    // and gives false.
    return databases_.Main().Write([&](storage::Connection& connection) {
        return connection.Update<Form>("name=?, json_str=? where project=? and uid=? and type=?", name, json_str,
                                       project, uid, Form::kDraft) > 0;
    });
}

void Forms::DeleteForm(std::string_view project, std::string_view uid) {
    databases_.Main().Write([&](storage::Connection& connection) {
        // Looked up in the same transaction as the deletion, and the throw leaves before anything
        // is deleted. Workflows 3 and 8 would appear as "[3 8]"; a workflow that shows the form at
        // several nodes is named once.
        const auto users = connection.List<std::int64_t>(
            "select distinct workflow_id from form_workflow_map where form_uid=? order by workflow_id", uid);
        if (!users.empty())
            base::ThrowInternal(fmt::format("form has been used by workflow ids: [{}]", fmt::join(users, " ")),
                                base::OnPages("forms.in_use"));
        connection.Delete<Form>("where project=? and uid=?", project, uid);
    });
}

std::optional<Form> Forms::GetForm(std::string_view project, std::string_view uid) {
    auto form = GetFormByUid(uid);
    // A form of another project looks the same to the caller as one that doesn't exist.
    if (form && form->project != project) form.reset();
    return form;
}

std::optional<Form> Forms::GetFormByUid(std::string_view uid) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<Form>("where uid=? and type=?", uid, Form::kDraft);
    });
}

accounts::Page<Form> Forms::GetFormList(std::string_view project, std::string_view keyword, std::int64_t limit,
                                        std::int64_t offset) {
    const std::string pattern = storage::Containing(keyword);
    return databases_.Main().Read([&](storage::Connection& connection) {
        const std::string where = "where project=? and lower(name) like lower(?) escape '!'";
        // The total counts all matches and the list holds one page of them. Both use the same
        // condition and pattern, which must stay alike for paging to work out.
        return accounts::Page<Form>{
            .total = connection.Count<Form>(where, project, pattern),
            .list = connection.Select<Form>(where + " order by id desc limit ? offset ?", project, pattern,
                                            accounts::PageLimit(limit), accounts::PageOffset(offset))};
    });
}

// All three must match, since a workflow can show the same form at several nodes, each with its
// own row.
std::optional<FormWorkflowMap> Forms::GetFormWorkflowMap(std::int64_t workflow_id, std::string_view form_uid,
                                                         std::string_view node_id) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<FormWorkflowMap>("where workflow_id=? and form_uid=? and node_id=?", workflow_id,
                                                form_uid, node_id);
    });
}

// FormLinks::Write links no trigger but the one that starts the workflow, so there is no choice to
// make between rows.
std::optional<FormWorkflowMap> Forms::GetWorkflowFormTriggerMap(std::int64_t workflow_id) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<FormWorkflowMap>("where workflow_id=? and template=?", workflow_id, kFormTrigger);
    });
}

std::vector<workflows::WorkflowName> Forms::GetRelatedWorkflowForms(std::string_view project,
                                                                    std::string_view form_uid) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        // The subquery keeps a workflow from being listed twice when several of its nodes show the
        // form.
        return connection.Select<workflows::WorkflowName>(
            "where project=? and id in (select workflow_id from form_workflow_map where form_uid=?) order by id",
            project, form_uid);
    });
}

}  // namespace workspace
