#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/page.h"
#include "storage/database.h"
#include "workflows/document/document.h"
#include "workflows/document/node_types.h"
#include "workflows/workflow.h"

namespace workflows {

// The digest by which runs refer to a definition.
std::string Digest(const Workflow& workflow);

// The row under which a document will be stored, with its text and digest. The nodes' loops and references are found
// anew, and what belongs to a single run is cleared. The caller may fill in what the document doesn't say.
Workflow MakeWorkflow(std::string_view project, std::string_view user, WorkflowData document, const NodeTypes& types);

// The document, updated from the row's columns where those take precedence. Throws Error when the stored text is no
// document.
WorkflowData StoredDocument(const Workflow& workflow);

// Which workflows a list shows; an empty member doesn't narrow it.
struct WorkflowFilter {
    std::string project;  // required
    std::string keyword;  // in name or description
    accounts::Period created;
    std::optional<bool> enabled;
    std::vector<std::string> triggerApps;
    std::string engine;
    std::int64_t limit = 0;
    std::int64_t offset = 0;
};

// The stored workflows and their versions.
class Workflows {
public:
    explicit Workflows(storage::Databases& databases) : databases_(databases) {}

    // Stores a row made by MakeWorkflow, a new one when its id is 0, and a version of it when the definition differs
    // from the newest one. Returns the row with its id and version. Throws notExist when the project has no such
    // workflow.
    Workflow Store(Workflow workflow, std::string_view summary, std::string_view user);
    // The same as a part of a larger transaction.
    Workflow Store(storage::Connection& connection, Workflow workflow, std::string_view summary, std::string_view user);

    std::optional<Workflow> GetWorkflow(std::int64_t id);
    std::optional<Workflow> GetWorkflowByProject(std::int64_t id, std::string_view project);
    // The newest of the project; with `trigger_apps` the newest that one of these starts.
    std::optional<Workflow> GetLatestWorkflow(std::string_view project, const std::vector<std::string>& trigger_apps);
    // See StoredDocument.
    std::optional<WorkflowData> GetWorkflowData(std::int64_t id);

    // Newest first, as all lists here.
    accounts::Page<WorkflowItem> GetWorkflowList(const WorkflowFilter& filter);
    std::vector<WorkflowName> WorkflowList(std::string_view project, const std::vector<std::string>& trigger_apps,
                                           std::string_view engine);
    std::vector<WorkflowInterface> GetWorkflowsByIds(std::string_view project, const std::vector<std::int64_t>& ids);
    std::map<std::int64_t, std::string> GetWorkflowNameByIds(const std::vector<std::int64_t>& ids);

    // The enabled workflows that start with one of these kinds.
    std::vector<Workflow> GetEnabled(const std::vector<std::string>& trigger_apps);

    // "" or false when there is no such workflow.
    std::string GetWorkflowNameById(std::int64_t id);
    std::string GetWorkflowProjectById(std::int64_t id);
    std::string GetWorkflowAuthorById(std::int64_t id);
    bool IsWorkflowEnable(std::int64_t id);

    // Forgets which server runs which workflow. A failure is only logged.
    void ResetAllWorkflow();
    // Earlier versions noted of every new workflow that its fast runs are stored. Does something only once.
    void MendStoreInDb();

    accounts::Page<WorkflowVersion> GetWorkflowVersionList(std::int64_t id, std::int64_t limit, std::int64_t offset);
    std::optional<WorkflowHistory> GetWorkflowVersion(std::int64_t id, std::int64_t version);
    // The text of the document with this digest.
    std::optional<std::string> GetWorkflowAppsFromMd5(std::string_view digest);

private:
    storage::Databases& databases_;
};

}  // namespace workflows
