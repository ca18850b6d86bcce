#pragma once

namespace accounts {
struct Accounts;
}
namespace agents {
class DeletedUsers;
}
namespace config {
struct CmdFlag;
}
namespace runs {
class DeletedProjects;
}
namespace workflows {
class CustomApps;
}
namespace workspace {
struct Bundle;
}

namespace api {

class Routes;
class Sessions;
struct Caller;

// What administrators do with everybody's accounts.
class AccountApi {
public:
    AccountApi(const config::CmdFlag& settings, accounts::Accounts& accounts, Sessions& sessions,
               runs::DeletedProjects& deleted_projects, workflows::CustomApps& custom_apps,
               workspace::Bundle& workspace, agents::DeletedUsers& deleted_users)
        : settings_(settings),
          accounts_(accounts),
          sessions_(sessions),
          deleted_projects_(deleted_projects),
          custom_apps_(custom_apps),
          workspace_(workspace),
          deleted_users_(deleted_users) {}

    void Register(Routes& routes);

private:
    bool MayDelete(const Caller& caller);

    const config::CmdFlag& settings_;
    accounts::Accounts& accounts_;
    Sessions& sessions_;
    runs::DeletedProjects& deleted_projects_;
    workflows::CustomApps& custom_apps_;
    workspace::Bundle& workspace_;
    agents::DeletedUsers& deleted_users_;
};

}  // namespace api
