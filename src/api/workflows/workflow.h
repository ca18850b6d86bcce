#pragma once

namespace agents {
class WorkPlaces;
}
namespace accounts {
struct Accounts;
}
namespace chat {
class RunChats;
}
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace http {
struct Request;
}
namespace runs {
class Runs;
}
namespace workflows {
class CustomApps;
class NodeTypes;
class WorkflowSaver;
class Workflows;
struct WorkflowData;
}  // namespace workflows
namespace workspace {
class Deployments;
class Forms;
}  // namespace workspace

namespace api {

class GoPluginApi;
class LostTools;
class PublishedApi;
class Reply;
class Routes;
struct Caller;
struct Result;

// The server side of the workflow editor.
class WorkflowApi {
public:
    WorkflowApi(const config::CmdFlag& settings, const config::Catalogues& catalogues, accounts::Accounts& accounts,
                const workflows::NodeTypes& types, workflows::CustomApps& custom_apps, workflows::Workflows& workflows,
                workflows::WorkflowSaver& saver, runs::Runs& runs, PublishedApi& published, workspace::Forms& forms,
                workspace::Deployments& deployments, GoPluginApi& go_plugins, LostTools& lost_tools,
                const agents::WorkPlaces& places, const chat::RunChats& chats)
        : settings_(settings),
          catalogues_(catalogues),
          accounts_(accounts),
          types_(types),
          custom_apps_(custom_apps),
          workflows_(workflows),
          saver_(saver),
          runs_(runs),
          published_(published),
          forms_(forms),
          deployments_(deployments),
          go_plugins_(go_plugins),
          lost_tools_(lost_tools),
          places_(places),
          chats_(chats) {}

    void Register(Routes& routes);

private:
    void RegisterChanges(Routes& routes);
    void RegisterRuns(Routes& routes);

    workflows::WorkflowData Read(const Caller& caller, const http::Request& request) const;
    Result Create(const Caller& caller, const http::Request& request);
    void Test(const Caller& caller, const http::Request& request, const Reply& reply);

    const config::CmdFlag& settings_;
    const config::Catalogues& catalogues_;
    accounts::Accounts& accounts_;
    const workflows::NodeTypes& types_;
    workflows::CustomApps& custom_apps_;
    workflows::Workflows& workflows_;
    workflows::WorkflowSaver& saver_;
    runs::Runs& runs_;
    PublishedApi& published_;
    workspace::Forms& forms_;
    workspace::Deployments& deployments_;
    GoPluginApi& go_plugins_;
    LostTools& lost_tools_;
    const agents::WorkPlaces& places_;
    const chat::RunChats& chats_;
};

}  // namespace api
