/*
 * Lists the workflows that keep scripts running and switches them on and off over three routes.
 * The list goes through RightsIn workflow by workflow, because one answer can span several
 * projects, and Shown turns what is left into the JSON form. Start and stop both end in Switch,
 * which finds the workflow, asks RightsIn about that workflow's own project and only then hands
 * the change to the saver. The routes ask for no more than the right to read, so the checks here
 * decide who may write.
 */
#include "api/workflows/daemons.h"

#include <algorithm>
#include <string>
#include <vector>

#include "accounts/projects/projects.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"
#include "config/settings.h"
#include "triggers/daemons/daemons.h"
#include "workflows/workflow_saver.h"

namespace api {

namespace {

using base::codes::kNotExist;
using base::codes::kPermissionDenied;

struct WorkflowId {
    std::int64_t workflowId = 0;
};
BOOST_DESCRIBE_STRUCT(WorkflowId, (), (workflowId))

struct DaemonProcess {
    std::int64_t id = 0;
    std::string pid;
    base::Time lastHeartTime;
    std::string scriptFilename;
    base::Time createAt;
};
BOOST_DESCRIBE_STRUCT(DaemonProcess, (), (id, pid, lastHeartTime, scriptFilename, createAt))

struct DaemonWorkflow {
    std::int64_t workflowId = 0;
    std::string name;
    std::string project;
    std::int64_t runningProNum = 0;
    std::int64_t wantedProNum = 0;
    bool enable = false;
    std::vector<DaemonProcess> runningProList;
    bool hasRunningPro = false;
    bool hasEnded = false;  // all its scripts have ended by themselves
    std::string error;      // of a script that has failed and will start again
    std::string output;     // the last lines of one of its scripts, for those who may write
};
BOOST_DESCRIBE_STRUCT(DaemonWorkflow, (),
                      (workflowId, name, project, runningProNum, wantedProNum, enable, runningProList, hasRunningPro,
                       hasEnded, error, output))

DaemonWorkflow Shown(const triggers::DaemonWorkflow& daemon, bool in_cluster) {
    DaemonWorkflow shown{.workflowId = daemon.workflow.id,
                         .name = daemon.workflow.name,
                         .project = daemon.workflow.project,
                         .wantedProNum = std::ssize(daemon.copies),
                         .enable = daemon.workflow.enabled};
    // Each copy with a text overwrites the one before, so the last non-empty error and the last
    // non-empty output are shown.
    for (const triggers::Daemon& copy : daemon.copies) {
        if (!copy.error.empty()) shown.error = copy.error;
        if (!copy.output.empty()) shown.output = copy.output;
        if (triggers::IsRunning(copy))
            shown.runningProList.push_back({.id = copy.id,
                                            .pid = copy.pid,
                                            .lastHeartTime = copy.lastHeartbeatTime,
                                            .scriptFilename = copy.filename,
                                            .createAt = copy.createAt});
    }
    // Counted after the loop, since only running copies enter the list. With three copies of which
    // two run, wantedProNum is 3 and runningProNum is 2.
    shown.runningProNum = std::ssize(shown.runningProList);
    shown.hasRunningPro = !shown.runningProList.empty();
    // In a cluster this stays false. Elsewhere one copy with an executeIp is enough to make it
    // false, while an empty list of copies makes it true.
    shown.hasEnded =
        !in_cluster && std::ranges::all_of(daemon.copies, [](const auto& copy) { return copy.executeIp.empty(); });
    return shown;
}

}  // namespace

void DaemonApi::Register(Routes& routes) {
    routes.Post("/workflow/daemon_list", Right::Read, [this](const Caller& caller, const Paging&) {
        if (settings_.isCloudQuenriftHost) throw base::Error(kPermissionDenied);
        std::vector<DaemonWorkflow> list;
        for (const triggers::DaemonWorkflow& daemon : triggers::GetDaemonWorkflowList(databases_, caller.user)) {
            const auto rights = RightsIn(caller, daemon.workflow.project);
            // Workflows without rights are left out silently, and the total below counts only
            // those that remain.
            if (!rights) continue;
            list.push_back(Shown(daemon, settings_.IsCluster()));
            // It may hold variables' values.
            if (!rights->mayWrite) list.back().output.clear();
        }
        return Ok(
            json::Object{{"list", json::ToValue(list)}, {"total", list.size()}, {"cluster", settings_.IsCluster()}});
    });
    // The right to write is that in the workflow's own project.
    routes.Post("/daemon/start", Right::Read, [this](const Caller& caller, const WorkflowId& request) {
        Switch(caller, request.workflowId, true);
        return Ok();
    });
    routes.Post("/daemon/stop", Right::Read, [this](const Caller& caller, const WorkflowId& request) {
        Switch(caller, request.workflowId, false);
        return Ok();
    });
}

// A project's key opens no other project, and who has left one doesn't see into it.
std::optional<DaemonApi::Rights> DaemonApi::RightsIn(const Caller& caller, const std::string& project) {
    if (caller.byApiKey && project != caller.project) return std::nullopt;
    // The owner is looked up first and needs no membership row. A member who may only read still
    // gets a Rights value, so the workflow is listed for them, while nullopt hides it.
    if (projects_.GetProjectByUuidAndUser(project, caller.user)) return Rights{.ownsProject = true, .mayWrite = true};
    const auto membership = projects_.GetProjectMemberRow(project, caller.user);
    if (!membership) return std::nullopt;
    return Rights{.mayWrite = accounts::permissions::AllowWriting(membership->permission)};
}

void DaemonApi::Switch(const Caller& caller, std::int64_t workflow_id, bool enabled) {
    const auto workflow = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<workflows::Workflow>("where id=?", workflow_id);
    });
    // An unknown id is reported before any rights are checked, as the project to check comes from
    // the row.
    if (!workflow) throw base::Error(kNotExist);
    const auto rights = RightsIn(caller, workflow->project);
    // The project's owner may switch any workflow in it, other members only their own. An author
    // whose membership no longer allows writing is refused too.
    if (!rights || !rights->mayWrite || (workflow->user != caller.user && !rights->ownsProject))
        throw base::Error(kPermissionDenied);
    // The workflow's project is passed, not the caller's current one, because the two may differ.
    saver_.EnabledWorkflowWithStatus(workflow->project, caller.user, workflow_id, enabled);
}

}  // namespace api
