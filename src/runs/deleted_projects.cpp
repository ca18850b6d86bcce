#include "runs/deleted_projects.h"

#include <map>

#include "accounts/projects/project.h"
#include "base/log/log.h"
#include "runs/history/purge.h"
#include "runs/runs.h"
#include "workflows/workflow_saver.h"

namespace runs {

void DeletedProjects::StopLeftWork() {
    saver_.DisableOrphans();
    for (storage::Database* database : databases_.All()) {
        const auto busy = database->Read([](storage::Connection& connection) {
            return connection.List<std::string>("select distinct project from open_run");
        });
        for (const std::string& project : busy)
            if (!Exists(project)) StopOpenRuns(*database, project);
    }
}

bool DeletedProjects::StopOpenRuns(storage::Database& database, const std::string& project) {
    const auto uids = database.Read([&](storage::Connection& connection) {
        return connection.List<std::string>("select uid from open_run where project=?", project);
    });
    for (const std::string& uid : uids) runs_.StopExecution(project, uid);
    return !uids.empty();
}

bool DeletedProjects::ForgetProject(const std::string& project, const std::stop_token& stop) try {
    saver_.DeleteAllOf(project, stop);
    if (StopOpenRuns(databases_.OfProject(project), project)) return false;
    Purge(databases_, &data_).DeleteExecutionOf(project, stop);
    return true;
} catch (const base::Error& error) {
    // What may still be at work needs the project's files and credentials.
    base::log::Warning("Not all workflows and runs of a deleted project are gone, trying again: {} {}", error.what(),
                       error.Cause());
    return false;
}

bool DeletedProjects::Exists(const std::string& project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Count<accounts::Project>("where uuid=?", project) > 0;
    });
}

void DeletedProjects::StopFastRuns() {
    std::map<std::string, std::vector<std::string>> by_project;
    for (const RunPtr& run : owned_.All())
        if (run->IsFast()) by_project[run->Record().project].push_back(run->Uid());
    for (const auto& [project, uids] : by_project) {
        if (Exists(project)) continue;
        for (const std::string& uid : uids) runs_.StopExecution(project, uid);
    }
}

}  // namespace runs
