#include "runs/deleted_projects.h"

#include <map>

#include "accounts/projects/project.h"
#include "runs/runs.h"
#include "workflows/workflow_saver.h"

namespace runs {

void DeletedProjects::StopLeftWork() {
    saver_.DisableOrphans();
    for (storage::Database* database : databases_.All()) {
        const auto busy = database->Read([](storage::Connection& connection) {
            return connection.List<std::string>("select distinct project from open_run");
        });
        for (const std::string& project : busy) {
            if (Exists(project)) continue;
            const auto uids = database->Read([&](storage::Connection& connection) {
                return connection.List<std::string>("select uid from open_run where project=?", project);
            });
            for (const std::string& uid : uids) runs_.StopExecution(project, uid);
        }
    }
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
