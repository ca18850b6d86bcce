#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/page.h"
#include "storage/database.h"
#include "workflows/workflow.h"
#include "workspace/forms/form.h"

namespace workspace {

// The forms that people have designed, and which workflows use them.
class Forms {
public:
    explicit Forms(storage::Databases& databases) : databases_(databases) {}

    // Returns the uid of the new form.
    std::string AddForm(Form form);
    // False when the project has no such form.
    bool UpdateForm(std::string_view project, std::string_view uid, std::string_view name, std::string_view json_str);
    // Throws Error, which names the workflows, while any use the form.
    void DeleteForm(std::string_view project, std::string_view uid);

    std::optional<Form> GetForm(std::string_view project, std::string_view uid);
    // Of whatever project.
    std::optional<Form> GetFormByUid(std::string_view uid);
    // Newest first. `keyword` is a part of the name, whatever its case.
    accounts::Page<Form> GetFormList(std::string_view project, std::string_view keyword, std::int64_t limit,
                                     std::int64_t offset);

    std::optional<FormWorkflowMap> GetFormWorkflowMap(std::int64_t workflow_id, std::string_view form_uid,
                                                      std::string_view node_id);
    // That of the node with which the workflow begins, if it shows a form.
    std::optional<FormWorkflowMap> GetWorkflowFormTriggerMap(std::int64_t workflow_id);
    // The workflows of the project that use the form.
    std::vector<workflows::WorkflowName> GetRelatedWorkflowForms(std::string_view project, std::string_view form_uid);

private:
    storage::Databases& databases_;
};

}  // namespace workspace
