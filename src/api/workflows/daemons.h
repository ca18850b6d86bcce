#pragma once

#include <cstdint>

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

// The workflows by which a person keeps scripts running. They are listed and switched from any project.
class DaemonApi {
public:
    DaemonApi(const config::CmdFlag& settings, storage::Databases& databases, accounts::Projects& projects,
              workflows::WorkflowSaver& saver)
        : settings_(settings), databases_(databases), projects_(projects), saver_(saver) {}

    void Register(Routes& routes);

private:
    void Switch(const Caller& caller, std::int64_t workflow_id, bool enabled);

    const config::CmdFlag& settings_;
    storage::Databases& databases_;
    accounts::Projects& projects_;
    workflows::WorkflowSaver& saver_;
};

}  // namespace api
