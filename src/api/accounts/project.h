#pragma once

#include <string>

namespace accounts {
struct Project;
class Projects;
}  // namespace accounts
namespace config {
struct CmdFlag;
}
namespace state {
class Cache;
}
namespace workflows {
class CustomApps;
}

namespace api {

class Routes;
struct Caller;

// Projects, their members, and the links that invite to them.
class ProjectApi {
public:
    ProjectApi(const config::CmdFlag& settings, accounts::Projects& projects, workflows::CustomApps& custom_apps,
               state::Cache& cache)
        : settings_(settings), projects_(projects), custom_apps_(custom_apps), cache_(cache) {}

    void Register(Routes& routes);

private:
    accounts::Project OwnProject(const Caller& caller, const std::string& uuid);

    const config::CmdFlag& settings_;
    accounts::Projects& projects_;
    workflows::CustomApps& custom_apps_;
    state::Cache& cache_;
};

}  // namespace api
