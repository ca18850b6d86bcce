#include "runs/deleted_projects.h"

#include "accounts/projects/project.h"
#include "runs/live/runs.h"
#include "workflows/workflow_saver.h"

namespace runs {

void DeletedProjects::StopTheirWork() {
    saver_.DisableOrphans();
    for (storage::Database* database : databases_.All()) {
        const auto busy = database->Read([](storage::Connection& connection) {
            return connection.List<std::string>("select distinct project from open_run");
        });
        for (const std::string& project : busy) {
            const bool exists = databases_.Main().Read([&](storage::Connection& connection) {
                return connection.Count<accounts::Project>("where uuid=?", project) > 0;
            });
            if (exists) continue;
            const auto uids = database->Read([&](storage::Connection& connection) {
                return connection.List<std::string>("select uid from open_run where project=?", project);
            });
            for (const std::string& uid : uids) runs_.StopExecution(project, uid);
        }
    }
}

}  // namespace runs
