/*
 * Declares a class that hands workflow routes to a `Routes` table and keeps, for that work,
 * references to the settings, databases, cache and services it is built with. It creates and owns
 * none of them, so they must outlive the object. Besides the constructor only `Register` is open
 * to callers. The collaborators are known here by forward declarations alone, which suffices for
 * references, so a source file that calls into them must include their own headers.
 */
#pragma once

#include <cstdint>
#include <string>

#include "api/frame/reply.h"

namespace accounts {
struct Accounts;
}
namespace chat {
class CommandLists;
}
namespace config {
struct CmdFlag;
}
namespace runs {
struct Archive;
}
namespace state {
class Cache;
}
namespace storage {
class Databases;
}
namespace workflows {
class NodeTypes;
class PublishedApis;
class Workflows;
}  // namespace workflows
namespace workspace {
class Forms;
class VoiceAssistant;
}  // namespace workspace

namespace api {

class Routes;
struct Caller;

// The workflows of a project, those that outside programs call and those that the clock starts, how often each ran, and
// which calls which.
class WorkflowListsApi {
public:
    WorkflowListsApi(const config::CmdFlag& settings, storage::Databases& databases, state::Cache& cache,
                     accounts::Accounts& accounts, const workflows::NodeTypes& types, workflows::Workflows& workflows,
                     workflows::PublishedApis& published_apis, runs::Archive& archive, workspace::Forms& forms,
                     workspace::VoiceAssistant& voice_assistant, chat::CommandLists& bot_commands)
        : settings_(settings),
          databases_(databases),
          cache_(cache),
          accounts_(accounts),
          types_(types),
          workflows_(workflows),
          published_apis_(published_apis),
          archive_(archive),
          forms_(forms),
          voice_assistant_(voice_assistant),
          bot_commands_(bot_commands) {}

    void Register(Routes& routes);

private:
    void RegisterLists(Routes& routes);
    void RegisterRelations(Routes& routes);
    bool IsNotInCluster(const std::string& trigger_app) const;
    std::string ProblemOfStart(const std::string& trigger_app, std::int64_t workflow_id);

    // References cannot be bound anew, so an object of this class cannot be assigned to. Members
    // are initialized in the order of their declaration, whatever order the constructor's list
    // has.
    const config::CmdFlag& settings_;
    storage::Databases& databases_;
    state::Cache& cache_;
    accounts::Accounts& accounts_;
    const workflows::NodeTypes& types_;
    workflows::Workflows& workflows_;
    workflows::PublishedApis& published_apis_;
    runs::Archive& archive_;
    workspace::Forms& forms_;
    workspace::VoiceAssistant& voice_assistant_;
    chat::CommandLists& bot_commands_;
};

}  // namespace api
