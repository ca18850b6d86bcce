#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace accounts {
class Projects;
}
namespace config {
struct CmdFlag;
}
namespace storage {
class Databases;
}
namespace workflows {
class WorkflowSaver;
}

namespace api {

class Routes;
struct Caller;

// The workflows by which a person, or somebody in that person's projects, keeps scripts running. They are listed and
// switched from any project.
class DaemonApi {
public:
    DaemonApi(const config::CmdFlag& settings, storage::Databases& databases, accounts::Projects& projects,
              workflows::WorkflowSaver& saver)
        : settings_(settings), databases_(databases), projects_(projects), saver_(saver) {}

    void Register(Routes& routes);

private:
    struct Rights {
        bool ownsProject = false;
        bool mayWrite = false;
    };
    std::optional<Rights> RightsIn(const Caller& caller, const std::string& project);
    void Switch(const Caller& caller, std::int64_t workflow_id, bool enabled);

    const config::CmdFlag& settings_;
    storage::Databases& databases_;
    accounts::Projects& projects_;
    workflows::WorkflowSaver& saver_;
};

}  // namespace api
