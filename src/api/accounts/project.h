/*
 * Declares the class behind the project routes. It keeps references and owns none of what they
 * refer to, so these objects must outlive it, and it must outlive the handlers that Register adds,
 * as they capture `this`.
 */
#pragma once

#include <string>

namespace accounts {
class DataOwners;
class MembersAtWork;
struct Project;
class Projects;
}  // namespace accounts
namespace config {
struct CmdFlag;
}
namespace state {
class Cache;
}

namespace api {

class Routes;
struct Caller;

// Projects, their members, and the links that invite to them.
class ProjectApi {
public:
    ProjectApi(const config::CmdFlag& settings, accounts::Projects& projects, accounts::MembersAtWork& at_work,
               accounts::DataOwners& data, state::Cache& cache)
        : settings_(settings), projects_(projects), at_work_(at_work), data_(data), cache_(cache) {}

    void Register(Routes& routes);

private:
    // Throws instead of returning an empty project, so callers use the result unchecked.
    accounts::Project OwnProject(const Caller& caller, const std::string& uuid);

    const config::CmdFlag& settings_;
    accounts::Projects& projects_;
    accounts::MembersAtWork& at_work_;
    accounts::DataOwners& data_;
    state::Cache& cache_;
};

}  // namespace api
